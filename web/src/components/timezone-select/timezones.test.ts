/*
 * Checks that cities are found under old and new names, and that offsets do not go stale.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { buildSelectRows } from '@/components/searchable-select-popover/select-rows'
import { timezoneOptions, warmUp } from './timezones'

// Platforms differ in which of the two names they list, so either is accepted.
it.each([
  ['new york', /New_York/],
  ['kolkata', /Calcutta|Kolkata/],
  ['Kyiv', /Kiev|Kyiv/],
])('finds %s', (typed, zone) => {
  expect(JSON.stringify(buildSelectRows(timezoneOptions(''), typed, false))).toMatch(zone)
})

it('follows the clocks on a page that stays open', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // Paris changes its clocks between the two days. `warmUp` drops the offsets of the earlier hour,
  // and reading `description` computes them again.
  const offsetOn = (day: string) => {
    vi.setSystemTime(day)
    warmUp()
    return timezoneOptions('').find(({ value }) => value === 'Europe/Paris')?.description
  }
  expect([offsetOn('2026-03-28'), offsetOn('2026-03-30')]).toEqual(['GMT+1', 'GMT+2'])
})
