/*
 * Checks the overview's figures: token usage summed over a period of local days, and the
 * workspace's status with its note.
 */
import { expect, it } from 'vitest'
import { summarizeRuntime } from './runtime-summary'
import { summarizeUsage, usagePeriod } from './token-usage'

it('counts chats and schedules of the last thirty local days only', () => {
  // Months count from 0, so this is late on 1 March. The range runs up to the day after: 1 day of
  // January, 28 of February and 1 of March make thirty.
  const { days, range } = usagePeriod(new Date(2026, 2, 1, 23, 30))
  expect(range).toEqual({ from: '2026-01-31', to: '2026-03-02' })
  const row = (day: string) => ({ day, input_tokens: 100, output_tokens: 10, cache_read_tokens: 25 })
  const report = {
    chat: [row('2026-01-30'), row('2026-03-01')],
    schedule: [row('2026-01-31')],
    memory: [row('2026-03-01')],
  }
  // 30 January is too early and memory isn't counted. Two rows remain: 2 × 110 = 220 in total, and
  // 50 cached of 200 input tokens is 25%.
  expect(summarizeUsage(report, days)).toMatchObject({ total: 220, input: 200, cacheHit: '25%' })
})

it.each([
  [{ status: 'exited' }, {}, 'stopped', 'bots.overview.runtimeStopped', false],
  [{ status: 'Paused ' }, undefined, 'paused', undefined, true],
  [
    { status: 'odd', task_running: true },
    { supported: false },
    'running',
    'bots.container.metricsUnsupported',
    true,
  ],
  [null, null, 'unknown', 'bots.overview.runtimeNoMetrics', false],
])('describes the workspace %j with the metrics %j', (info, metrics, status, noteKey, isLive) => {
  expect(summarizeRuntime(info, metrics)).toEqual({ status, noteKey, isLive })
})
