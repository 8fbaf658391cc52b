/*
 * Checks how quota windows are named, which window a notice picks, and how reset times are worded.
 * The tables feed plain values, and a frozen clock makes the relative times predictable.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { agentQuotaNotice, agentQuotaResetTime, windowLengthLabel } from './agent-quota'

afterEach(() => vi.useRealTimers())

it.each([
  [10_080, 'weekly', undefined],
  [20_160, 'days', 14],
  [300, 'hours', 5],
  [90, 'minutes', 90],
  [0, 'unknown', undefined],
  [-60, 'unknown', undefined],
])('names a window of %i minutes', (minutes, key, count) => {
  const label = windowLengthLabel(
    minutes,
    (name: string, values?: Record<string, unknown>) => `${name} ${values?.count}`,
  )
  expect(label).toBe(`bots.agent.usage.window.${key} ${count}`)
})

it.each([
  ['the one that is used up', true, [100, 40], 0],
  ['the later of two that are used up', true, [130, 100], 1],
  ['the later one when none is', true, [95, 80], 1],
  ['none while no limit is reached', false, [130, 40], -1],
])('warns of %s', (_case, limit_reached, used, index) => {
  const windows = used.map((used_percent, day) => ({
    used_percent,
    resets_at: `2030-01-0${day + 1}T00:00:00Z`,
  }))
  // Index -1 reads past the array, which turns into the expected null.
  expect(agentQuotaNotice({ limit_reached, windows })).toBe(windows[index] ?? null)
})

it('words a reset within a day relatively, and a later one by the calendar', () => {
  // Starts at local noon on the 10th, so 25 hours later is 13:00 on the 11th.
  vi.useFakeTimers({ now: new Date(2030, 0, 10, 12) })
  const inHours = (hours: number) => agentQuotaResetTime(new Date(Date.now() + hours * 3_600_000), 'en')
  expect([inHours(23), inHours(-1)]).toEqual(['in 23 hours', '1 hour ago'])
  expect(inHours(25)).toContain('11')
})
