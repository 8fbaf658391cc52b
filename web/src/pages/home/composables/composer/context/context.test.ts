/*
 * Checks the numbers and words behind the context display with small hand-made inputs. They go
 * straight into the functions that fold usage into groups, share out the waffle's cells, find the
 * window, list the turns and format counts and time spans. Nothing is mounted and no state is
 * shared between the tests.
 */
import { expect, it } from 'vitest'
import { formatTimeRange } from '@/utils/date-time'
import { formatTokenCount } from '@/utils/token-usage'
import {
  computeContextComposition,
  type ContextGroup,
  groupContextCategories,
  resolveSessionContextView,
  waffleCells,
} from './context-composition'
import { lifecycleTurnViews } from './lifecycle-turns'

/**
 * Each group's colour is a single letter, a, b or c by position, so a row of cells can be read as
 * a word. The id plays no part in sharing cells.
 */
const groups = (...sizes: number[]) =>
  sizes.map((tokens, index): ContextGroup => ({ id: 'tools', tokens, colorClass: 'abc'.charAt(index) }))

it('folds kinds into groups', () => {
  const breakdown = [
    { kind: 'something_new', token_estimate: 5 },
    { kind: 'bot_identity', token_estimate: 2 },
    { kind: 'workspace_instruction', token_estimate: 1 },
    { kind: 'memory_recall' },
  ]
  // The total is 5 + 2 + 1 + 7 = 15. The unknown kind lands in the conversation group, and the
  // memory piece without an estimate adds nothing.
  const composition = computeContextComposition({ breakdown, tool_defs: [{ token_estimate: 7 }] })
  expect(composition?.totalTokens).toBe(15)
  expect(groupContextCategories(composition?.categories).map(({ id, tokens }) => `${id} ${tokens}`)).toEqual([
    'instructions 3',
    'tools 7',
    'conversation 5',
  ])
  expect(computeContextComposition({ breakdown: [{ token_estimate: 0 }] })).toBeUndefined()
  expect([999, 1000, 1_500_000].map(formatTokenCount)).toEqual(['999', '1.0K', '1.5M'])
})

// The rows cover the largest remainder, a share below one cell, fewer cells than groups, no use,
// NaN, more than the whole window, and use without known groups.
it.each([
  [10, groups(600, 300, 100), 'aaaaabbbcc'],
  [0.3, groups(1, 5, 2), 'b'],
  [2, groups(2, 1, 3), 'ac'],
  [0, groups(1), ''],
  [NaN, groups(1), ''],
  [250, groups(1), 'a'.repeat(100)],
  [95, [], 'bg-destructive'.repeat(95)],
])('fills the waffle at %d per cent', (percent, given, filled) => {
  const cells = waffleCells(percent, given)
  expect(cells).toHaveLength(100)
  // Unused cells are taken out before joining, so the expected word shows only the filled ones, in
  // order.
  expect(cells.filter((cell) => cell !== 'bg-selected').join('')).toBe(filled)
})

// In the second row a window of 0 gives way to the context window, and compaction isn't enabled.
// In the third, only the fallback is left, and without a plan there is no mark.
it.each([
  [{ budget_plan: { window: 1 }, context_window: 2, compaction: { enabled: true, auto_tokens: 9 } }, 1, 9],
  [{ budget_plan: { window: 0 }, context_window: 2, compaction: { auto_tokens: 9 } }, 2, undefined],
  [{ compaction: { enabled: true, auto_tokens: 9 } }, 3, undefined],
])('finds the window and the compaction mark of %j', (usage, contextWindow, autoCompactTokens) => {
  expect(resolveSessionContextView(usage, { fallbackWindow: 3 })).toMatchObject({
    contextWindow,
    autoCompactTokens,
  })
})

it('shows turns oldest first, also those that recorded little', () => {
  const selection = { dropped: 2, drop_reasons: { odd: 2, budget: 0 }, drop_reason_tokens: {} }
  const snapshot = { budget_plan: { window: 10 }, counts: { token_estimate: 15 }, selection }
  // The input has the newest turn first, so the empty one comes out as key 0. 15 tokens in a
  // window of 10 give 150 per cent, uncapped. The unknown reason is worded as "other", and the one
  // with count 0 is left out.
  expect(lifecycleTurnViews([{ created_at: '2026-01-02T10:00:00Z', snapshot }, {}])).toMatchObject([
    { key: '0', tokens: 0, percent: undefined, droppedTokens: undefined },
    { key: '1', percent: 150, droppedTokens: 0, reasons: [{ key: 'chat.lifecycle.reasonOther', count: 2 }] },
  ])
})

it('words the span of the turns', () => {
  // Built from local date parts, so the expected hours and day names hold in any time zone. A day
  // below 1 rolls back into the month before.
  const at = (daysAgo: number, hour: number) => {
    const today = new Date()
    return new Date(today.getFullYear(), today.getMonth(), today.getDate() - daysAgo, hour)
  }
  // The pattern takes any white space before AM and PM, as the formatter may put a special space
  // there.
  expect(formatTimeRange(at(0, 9), at(0, 14), { locale: 'en' })).toMatch(/^9:00\sAM ~ 2:00\sPM$/)
  // A span over two days names the days and drops the hours, and one without a start gives an
  // empty text.
  expect(formatTimeRange(at(1, 23), at(0, 1), { locale: 'en' })).toBe('Yesterday ~ Today')
  expect(formatTimeRange('', at(0, 1), { locale: 'en' })).toBe('')
})
