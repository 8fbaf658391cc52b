/*
 * Pins down the pure rules of the usage page with worked figures: the axis of days, the cache
 * rates, page numbers, labels and costs. The day is fixed, so no result depends on the clock.
 */
import { CalendarDate } from '@internationalized/date'
import { expect, it } from 'vitest'
import { tallyUsage } from '@/utils/token-usage'
import {
  activeBuckets,
  cacheFigures,
  dayAxis,
  formatCost,
  harnessLabel,
  pageNumber,
  paginationSummary,
} from './usage-rules'

const today = new CalendarDate(2025, 3, 31)

it.each([
  ['2025-03-29', '2025-04-09', ['2025-03-29', '2025-03-30', '2025-03-31']],
  ['2025-02-28', '2025-03-02', ['2025-02-28', '2025-03-01']],
  ['2025-03-05', '2025-03-05', []],
  ['last week', '2025-03-05', []],
])('has the days from %s before %s, up to today', (from, to, days) => {
  expect(dayAxis(from, to, today)).toEqual(days)
})

// Ten years back from today make 3654 days with both ends, just within the bound.
it('draws no axis of two thousand years', () => {
  expect(dayAxis('0001-01-01', '9999-01-01', today).length).toBeLessThan(4000)
})

/**
 * The day in February lies off the axis, so its 9999 tokens must not count. The second of March
 * has cached tokens but no input.
 */
const report = {
  chat: [
    { day: '2025-03-01', input_tokens: 600, cache_read_tokens: 200 },
    { day: '2025-02-01', input_tokens: 9999 },
  ],
  memory: [
    { day: '2025-03-01', input_tokens: 300, cache_read_tokens: 100 },
    { day: '2025-03-02', cache_read_tokens: 60 },
  ],
}

// For all types, the first day has 900 input and 300 cached tokens: 600 uncached, 33.3%. The
// second has 0 and 60, where the difference is held at 0. The average divides the totals, 360 by
// 900, rather than averaging the days.
it.each([
  ['all', { uncached: [600, 0], hitRates: [33.3, 0], averageHitRate: '40.0%' }],
  ['memory', { uncached: [200, 0], hitRates: [33.3, 0], averageHitRate: '53.3%' }],
  ['constructor', { uncached: [0, 0], hitRates: [0, 0], averageHitRate: '-' }],
])('works out the cache figures of the type %s over the axis only', (type, figures) => {
  expect(cacheFigures(tallyUsage(report, activeBuckets(type), ['2025-03-01', '2025-03-02']))).toEqual(figures)
})

it('reads a page from any address, and sums up only pages that exist', () => {
  expect(['3', '2nd', '0', '-4', 'last'].map(pageNumber)).toEqual([3, 2, 1, 1, 1])
  expect([2, 3, 10].map((page) => paginationSummary(page, 57))).toEqual(['21-40 / 57', '41-57 / 57', ''])
})

it('names what ran a call and what it cost', () => {
  // String serves as the translator, so a translated label shows up as its key.
  const label = (harness: string, session_type = 'chat') =>
    harnessLabel({ id: '', harness, session_type }, String)
  expect([label('model'), label('acp_agent'), label('codex'), label(''), label('codex', 'memory')]).toEqual([
    'Tavro',
    'ACP',
    'Codex',
    'usage.unknown',
    'usage.memory',
  ])
  const costs = [1_500_000, 0, -1, undefined].map((micros) => formatCost(micros, 'ja'))
  expect([...costs, formatCost(1_500_000, 'de')]).toEqual([
    '1.5 Credits',
    '0 Credits',
    '-',
    '-',
    '1,5 Credits',
  ])
})
