/*
 * Runs the kept values on fake timers against a fake disk, to check when a value is written, in
 * which batch, and what follows when the disk refuses or never answers. The mock of `large-values`
 * records each batch in `disk.writes`, and the flags of `disk` decide its answer. Each test starts
 * with nothing kept and a working disk, then moves the clock with `pass`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { clearKeptValues, keepValue, keptValues, onKeptValuesRefused, readKeptValue } from './kept-values'

/**
 * Vitest lifts `vi.mock` above the imports, so what its factory uses must be hoisted too.
 */
const disk = vi.hoisted(() => ({ writes: [] as [string, unknown][][], isFull: false, isDead: false }))
vi.mock('./large-values', () => ({
  clearLargeValues: () => {},
  writeLargeValues: async (values: [string, unknown][]) => {
    disk.writes.push(values)
    return disk.isDead ? new Promise(() => {}) : !disk.isFull
  },
}))

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => {
  vi.useFakeTimers()
  clearKeptValues()
  Object.assign(disk, { writes: [], isFull: false, isDead: false })
})

it('has a text on the disk within a second, with few writes, and reads it at once', async () => {
  for (const text of ['H', 'He', 'Hel', 'Hell', 'Hello']) {
    keepValue('draft:1', { text })
    await pass(50)
  }
  expect(readKeptValue('draft:1')).toEqual({ text: 'Hello' })
  await pass(500)
  // The delay runs from the first change, so one write at 500 ms takes all five.
  expect(disk.writes).toEqual([[['kept:draft:1', { text: 'Hello' }]]])
})

it('removes in the same write what has gone elsewhere', async () => {
  keepValue('draft:1', 'Moved')
  await pass(1000)
  keepValue('draft:2', 'Moved')
  keepValue('draft:1', undefined)
  // No time passes before this: a removal writes at once and takes the waiting `draft:2` along.
  expect(disk.writes[1]).toEqual([
    ['kept:draft:2', 'Moved'],
    ['kept:draft:1', undefined],
  ])
  expect(keptValues('draft:')).toEqual(['Moved'])
})

it('writes by itself what a full disk has refused, once there is room', async () => {
  disk.isFull = true
  keepValue('draft:1', 'Refused')
  // The writes at 500 and 5500 ms are refused; the one at 10,500 ms finds room.
  await pass(8000)
  disk.isFull = false
  await pass(5000)
  expect(disk.writes.at(-1)).toEqual([['kept:draft:1', 'Refused']])
  const { length } = disk.writes
  await pass(60_000)
  expect(disk.writes).toHaveLength(length)
})

it('writes with the next change what a full disk has refused, unless it was forgotten meanwhile', async () => {
  disk.isFull = true
  keepValue('draft:1', 'Refused')
  await pass(1000)
  disk.isFull = false
  keepValue('draft:2', 'Taken')
  await pass(1000)
  expect(disk.writes[1]).toHaveLength(2)
  keepValue('draft:1', 'Private')
  clearKeptValues()
  await pass(1000)
  expect(disk.writes).toHaveLength(2)
})

it.each(['isFull', 'isDead'] as const)(
  'tells once that nothing is stored when the disk %s',
  async (fault) => {
    const onRefused = vi.fn()
    onKeptValuesRefused(onRefused)
    disk[fault] = true
    keepValue('draft:1', 'Typed')
    await pass(5000)
    expect(onRefused).not.toHaveBeenCalled()
    await pass(60_000)
    expect(onRefused).toHaveBeenCalledOnce()
    disk[fault] = false
    // A dead disk is tried every 15 seconds (10 until the limit, 5 until the retry), so 20 are
    // enough for another write.
    await pass(20_000)
    expect(disk.writes.at(-1)).toEqual([['kept:draft:1', 'Typed']])
  },
)
