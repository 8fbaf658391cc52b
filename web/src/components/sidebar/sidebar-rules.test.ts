/*
 * Checks the sidebar's rules that need no mounted component: the order of bots, the motion of
 * texts that are too wide, the choice of recent sessions and the least width of the column. Most
 * cases are tables of input and expected result.
 */
import { expect, it } from 'vitest'
import type { SessionSummary } from '@/store/chat/types'
import { switcherBots } from './bot-switcher-list'
import { computeMarqueeMotion } from './marquee-motion'
import { recentSessions } from './sessions/recent-sessions'
import { minWidthFor } from './useColumnWidth'

const ids = (items: { id: string }[]) => items.map(({ id }) => id).join(' ')

// The bot that is being deleted is missing from each result, and the arranged id "gone", which no
// bot has, is passed over.
it.each([
  ['as the server has them', [], 'alpha beta gamma'],
  ['as somebody arranged them', ['gamma', 'beta', 'alpha'], 'gamma beta alpha'],
  ['new ones behind those that were arranged', ['beta', 'gone'], 'beta alpha gamma'],
])('lists bots %s', (_case, order, shown) => {
  const bots = [{ id: 'alpha' }, { id: 'beta' }, { id: 'gamma' }, { id: 'delta', status: 'deleting' }]
  expect(ids(switcherBots(bots, order))).toBe(shown)
})

// The covered part adds to the way but doesn't cause motion by itself: 1 px too wide with 24
// covered travels 25, while -40 with 24 stays at rest.
it.each([
  [1, 0, false, 0, 0],
  [1, 24, true, 25, 2467],
  [-40, 24, false, 0, 0],
  [18, 0, true, 18, 2000],
])(
  'moves a text that is %i px too wide, with %i px covered',
  (overflow, inset, truncated, travelPx, durationMs) => {
    expect(computeMarqueeMotion(overflow, inset)).toEqual({ truncated, travelPx, durationMs })
  },
)

it('lists conversations and schedules, newest first, without a chat that is only about to begin', () => {
  const sessions: SessionSummary[] = [
    { id: 'old', updated_at: '2026-01-01' },
    { id: 'agent', type: 'acp_agent', created_at: '2026-01-03' },
    { id: 'sub', type: 'subagent', updated_at: '2026-01-04' },
    { id: 'schedule', type: 'schedule', updated_at: '2026-01-02' },
    { id: 'filed', workdir_id: ' live ', updated_at: '2026-01-06' },
    { id: 'archived', workdir_id: 'gone', updated_at: '2025-01-01' },
    { id: 'tentative', updated_at: '2026-01-05' },
  ]
  // "agent" has no time of change and is placed by its creation. "filed" drops out because its
  // folder id is trimmed before the lookup, while "archived" stays, as its folder isn't live.
  expect(ids(recentSessions(sessions, (id) => id === 'tentative', new Set(['live'])))).toBe(
    'agent schedule old archived',
  )
})

// Small text doesn't shrink the column: 12 px keeps 304. Larger text scales it and rounds up: 344
// * 19 / 16 = 408.5 gives 409.
it.each([
  ['en', 12, 304],
  ['en', 17, 323],
  ['zh', 20, 320],
  ['ja', 19, 409],
])('leaves room for labels in %s at %i px', (locale, fontSize, width) => {
  expect(minWidthFor(locale, fontSize)).toBe(width)
})
