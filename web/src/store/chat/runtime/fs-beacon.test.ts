/*
 * Checks which file changes the beacon reports, and when, on a fake clock that starts at 1000 ms.
 * Tool calls that have ended go in through finish or write, and nothing is reported until the
 * timers run. Each test gets a new beacon and the bot 'bot', while the call counter runs on so
 * that ids don't repeat by accident. Times are compared exactly: a change at 1000 is reported at
 * 1150.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { tool } from '../chat.fixtures'
import { createFsChangeBeacon, type FsChangeBeacon } from './fs-beacon'
import type { ToolCallBlock } from '../types'

const currentBotId = ref<string | null>('bot')
let beacon: FsChangeBeacon
let calls = 0

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 })
  currentBotId.value = 'bot'
  beacon = createFsChangeBeacon({ currentBotId, sessionId: ref('session') })
})
afterEach(() => vi.useRealTimers())

/**
 * The fields come last, so a test can set its own id, leave the id out or keep the call running.
 */
const finish = (name: string, input: object = {}, fields: Partial<ToolCallBlock> = {}) =>
  beacon.bumpFsChangedAtIfFsMutation(
    tool(1, { name, running: false, tool_call_id: `call ${++calls}`, input: { ...input }, ...fields }),
  )
const write = (path: string, content: unknown = 'new') => finish('write', { path, content })

it('reports changes together, 150 ms after the first', () => {
  write('/a')
  vi.advanceTimersByTime(100)
  write('/b')
  // That makes 149 ms since the first write. Had the second one restarted the delay, the report
  // would come at 1250 instead of 1150.
  vi.advanceTimersByTime(49)
  expect([beacon.fsChangedAt.value, beacon.affectsPath('/a')]).toEqual([0, false])
  vi.advanceTimersByTime(1)
  expect(beacon.fsChangedAt.value).toBe(1150)
  expect(['/a', '/b', '/c'].filter(beacon.affectsPath)).toEqual(['/a', '/b'])

  write('/c')
  vi.runAllTimers()
  // A report replaces the paths of the one before, so /a and /b no longer count as changed.
  expect(['/a', '/b', '/c'].filter(beacon.affectsPath)).toEqual(['/c'])
})

it.each<[string, () => void]>([
  ['a command', () => finish('exec', { command: 'make' })],
  ['a patch', () => finish('apply_patch', { path: '/b' })],
  ['a relative path', () => write('b')],
  ['a change by hand', () => beacon.markFsChanged()],
])('%s may have changed any file', (_name, change) => {
  write('/a')
  change()
  // A path named afterwards must not narrow a batch in which any file may have changed.
  beacon.markFsChanged('/c')
  vi.runAllTimers()
  expect(beacon.affectsPath('/any')).toBe(true)
  expect([...beacon.lastFsEvents.value.keys()]).toEqual(['/a'])
})

it('counts a call once, when it has ended, and only if it changes files', () => {
  // A running call must not use up its id, or its end would be ignored.
  finish('exec', {}, { tool_call_id: 'call', running: true })
  finish('read', { path: '/a' })
  expect(vi.getTimerCount()).toBe(0)
  finish('exec', {}, { tool_call_id: 'call' })
  vi.runAllTimers()
  finish('exec', {}, { tool_call_id: 'call' })
  expect(vi.getTimerCount()).toBe(0)

  // Calls without an id can't be recognized again, so both count. Each adds 150 ms to the 1150 of
  // the first report.
  for (const at of [1300, 1450]) {
    finish('exec', {}, { tool_call_id: undefined })
    vi.runAllTimers()
    expect(beacon.fsChangedAt.value).toBe(at)
  }
})

it('keeps what was last done to each file', () => {
  write('/a', 'first')
  write('/a', 'second')
  // The old text is a number, so it is dropped from the event. The event's time is 1000, when the
  // call came in, not the time of the report.
  finish('edit', { path: '/b', old_text: 7, new_text: 'new' }, { tool_call_id: 'edit' })
  vi.runAllTimers()
  finish('exec')
  vi.runAllTimers()
  expect(beacon.fsEventForPath('/a')).toMatchObject({ kind: 'write', writeContent: 'second' })
  expect(beacon.fsEventForPath('/b')).toEqual({
    at: 1000,
    path: '/b',
    kind: 'edit',
    toolCallId: 'edit',
    sessionId: 'session',
    editNewText: 'new',
  })
})

it('says nothing of a bot that is no longer shown', () => {
  write('/a')
  // The batch remembers the bot it was opened for, and its report is dropped when another one is
  // shown.
  currentBotId.value = 'other'
  vi.runAllTimers()
  expect([beacon.fsChangedAt.value, beacon.lastFsChange.value]).toEqual([0, null])
})

it('forgets on a bot switch what changed, but not when', () => {
  finish('write', { path: '/a' }, { tool_call_id: 'call' })
  vi.runAllTimers()
  write('/b')
  beacon.clearFsForBotSwitch()
  vi.runAllTimers()
  expect([beacon.affectsPath('/a'), beacon.fsEventForPath('/a')]).toEqual([false, undefined])
  expect(beacon.fsChangedAt.value).toBe(1150)

  // The same id counts again, because the switch also forgot the calls seen before.
  finish('write', { path: '/a' }, { tool_call_id: 'call' })
  vi.runAllTimers()
  expect(beacon.affectsPath('/a')).toBe(true)
  beacon.resetFsBeacon()
  expect([beacon.affectsPath('/a'), beacon.fsChangedAt.value]).toEqual([false, 0])
})
