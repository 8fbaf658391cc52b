/*
 * Checks the path of a background task report: its words become a status, its record a task, and
 * each further report is merged into the known state. The tracker then hands that state to a tool
 * call, and the pill counts the tasks out of sight. Most merge cases turn on `reportedAt`, which
 * decides whether a report may overwrite or only fill gaps.
 */
import { describe, expect, it } from 'vitest'
import {
  type BgTaskBeacon,
  computeBgTaskPill,
  createBackgroundTaskTracker,
  mergeBackgroundTask,
  normalizeBackgroundStatus,
  normalizeBackgroundTask,
} from './background-tasks'
import { tool } from '../chat.fixtures'
import type { BackgroundTask } from '../types'

const task = (fields: Partial<BackgroundTask> = {}): BackgroundTask => ({
  taskId: 'task',
  status: 'running',
  stalled: false,
  ...fields,
})

// Case and blanks do not matter, and the event counts only when the status is empty: `resting`
// with `output` gives no status. `toString` guards against names that every object inherits.
it.each([
  ['Succeeded', 'output', 'completed'],
  ['', 'auto_backgrounded', 'running'],
  [' canceled ', '', 'killed'],
  ['resting', 'output', ''],
  ['toString', '', ''],
])('status %j with event %j is %j', (status, event, expected) => {
  expect(normalizeBackgroundStatus(status, event)).toBe(expected)
})

it('reads what a record says and leaves out what it does not', () => {
  expect(normalizeBackgroundTask({ task_id: ' ' })).toBeUndefined()
  const record = { task_id: ' a ', status: 'resting', exit_code: '1', chunk: ' x\n', command: ' ' }
  // The unknown status becomes `running`, the exit code is dropped because it is a text, and the
  // blank command is left out. The chunk keeps its blanks and line break, since pieces of output
  // are joined as they stand.
  expect(normalizeBackgroundTask(record, 'output')).toEqual({
    taskId: 'a',
    status: 'running',
    event: 'output',
    chunk: ' x\n',
    stalled: false,
  })
})

describe('a report on a known task', () => {
  // Times are compared as texts, which works because all share one format and zone. `time` must be
  // a single digit: 5 gives minute 05.
  const at = (time: number) => ({ reportedAt: `2024-01-02T03:0${time}:00.000Z` })

  // Each row holds the known fields, the report and the expected result. For the full tail, 4096 +
  // 1 characters are cut to the last 4096, so one `a` goes. In the last row time and chunk equal
  // the known ones, so the tail stays `ab` instead of growing to `abb`.
  it.each<[string, Partial<BackgroundTask>, Partial<BackgroundTask>, Partial<BackgroundTask>]>([
    ['adds its output', { outputTail: 'a' }, { chunk: 'b' }, { outputTail: 'ab' }],
    ['may bring the whole tail', { outputTail: 'a' }, { chunk: 'b', outputTail: 'xb' }, { outputTail: 'xb' }],
    [
      'pushes the oldest output out',
      { outputTail: 'a'.repeat(4096) },
      { chunk: 'b' },
      { outputTail: `${'a'.repeat(4095)}b` },
    ],
    ['keeps an exit code of 0', { exitCode: 1 }, { exitCode: 0 }, { exitCode: 0 }],
    [
      'can wake it up',
      { status: 'stalled', stalled: true },
      { status: 'running' },
      { status: 'running', stalled: false },
    ],
    [
      'that is older only adds what was not known',
      { status: 'completed', exitCode: 0, ...at(5) },
      { status: 'running', command: 'make', exitCode: 7, ...at(1) },
      { status: 'completed', command: 'make', exitCode: 0, ...at(5) },
    ],
    [
      'that does not say when cannot bring back what is over',
      { status: 'failed', ...at(5) },
      { status: 'running' },
      { status: 'failed' },
    ],
    [
      'that is newer can start it again',
      { status: 'failed', ...at(5) },
      { status: 'running', ...at(6) },
      { status: 'running', ...at(6) },
    ],
    [
      'that is read a second time adds no output',
      { outputTail: 'ab', chunk: 'b', ...at(5) },
      { chunk: 'b', ...at(5) },
      { outputTail: 'ab' },
    ],
  ])('%s', (_, known, report, expected) => {
    // Matches only the listed fields, so a row need not repeat the defaults from `task`.
    expect(mergeBackgroundTask(task(known), task(report))).toMatchObject(expected)
  })
})

it('tells a tool call that arrives late how its task went', () => {
  const tracker = createBackgroundTaskTracker()
  tracker.rememberBackgroundTask(task({ status: 'completed', exitCode: 0 }))
  const block = tool(1, { output: { structuredContent: { task_id: 'task' } } })
  // The report came before the block existed; the shared task id, here inside the wrapped result,
  // brings them together.
  tracker.applyPendingBackgroundEventsToTool(block)
  expect(block).toMatchObject({
    done: true,
    running: false,
    background_task: { task_id: 'task', exit_code: 0 },
  })

  expect(tracker.backgroundTaskFor(' task ')?.status).toBe('completed')
  tracker.clearBackgroundTasks()
  expect(tracker.backgroundTaskFor('task')).toBeUndefined()
})

describe('the pill for what is out of sight', () => {
  const beacon = (fields: Partial<BgTaskBeacon>): BgTaskBeacon => ({
    taskId: 'task',
    phase: 'active',
    visible: false,
    latestLine: 'line',
    scrollIntoView: () => {},
    ...fields,
  })

  // Finished tasks do not count while a hidden one is running, and the line comes from the last
  // running one. In the third row the running task is visible, so the finished one makes the pill.
  it.each([
    [[beacon({}), beacon({ phase: 'done' })], { tone: 'running', count: 1, latestLine: 'line' }],
    [[beacon({}), beacon({ latestLine: 'last' })], { tone: 'running', count: 2, latestLine: 'last' }],
    [[beacon({ visible: true }), beacon({ phase: 'done' })], { tone: 'done', count: 1, latestLine: '' }],
    [[beacon({ visible: true })], undefined],
  ])('case %#', (beacons, expected) => {
    expect(computeBgTaskPill(beacons)).toEqual(expected)
  })
})
