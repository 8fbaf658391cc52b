/*
 * Runs useRetryingStream on a fake clock that starts at 0, and reads the waits from the times at
 * which attempts begin.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useRetryingStream } from './useRetryingStream'

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

it('waits longer from failure to failure, and starts over after an attempt that went well', async () => {
  const stream = useRetryingStream()
  const startedAt: number[] = []
  stream.start(async () => {
    startedAt.push(Date.now())
    // Only the sixth attempt succeeds.
    if (startedAt.length !== 6) throw new Error('refused')
  })
  // The eighth attempt starts at 18,300 ms: 17,000 for the first five waits, then 300 and 1000.
  await vi.advanceTimersByTimeAsync(18_400)
  stream.stop()
  const waits = startedAt.slice(1).map((at, index) => at - startedAt[index]!)
  expect(waits).toEqual([1000, 2000, 4000, 5000, 5000, 300, 1000])
  // Only the first failure of a row warns: here attempts one and seven.
  expect(console.warn).toHaveBeenCalledTimes(2)
})

it('follows only what was started last, and nothing once stopped', async () => {
  const stream = useRetryingStream()
  const first = vi.fn(async () => {})
  // Stays open until its signal aborts, then rejects; that rejection must not cause a warning.
  const second = vi.fn((signal: AbortSignal) => new Promise<void>((_, fail) => (signal.onabort = fail)))
  stream.start(first)
  stream.start(second)
  await vi.advanceTimersByTimeAsync(1000)
  expect([first, second].map(({ mock }) => mock.calls.length)).toEqual([1, 1])

  stream.stop()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(second).toHaveBeenCalledTimes(1)
  expect(console.warn).not.toHaveBeenCalled()
})
