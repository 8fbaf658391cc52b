/*
 * Checks the stagger of arriving rows, the single call of the done callback, and the behaviour
 * under reduced motion. Elements get a mocked animate function whose recorded calls show the
 * timing that was asked for.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { enterRow, leaveRow, popDot } from './attention-motion'

const animate = vi.fn((..._given: unknown[]) => ({ finished: Promise.resolve(), cancel: vi.fn() }))
const row = () => Object.assign(document.createElement('div'), { animate }) as unknown as HTMLElement

let reducesMotion = false
beforeEach(() => {
  reducesMotion = false
  // Reads the flag at call time, so a test can switch it on after this setup.
  vi.spyOn(window, 'matchMedia').mockImplementation(() => ({ matches: reducesMotion }) as MediaQueryList)
})
afterEach(() => void animate.mockClear())

const delays = () => animate.mock.calls.map(([, timing]) => (timing as KeyframeAnimationOptions).delay)

it('lets rows that arrive together start one after the other, and the next arrival at once', async () => {
  for (let index = 0; index < 3; index++) enterRow(row(), () => {})
  // Lets the microtask queued by the first row run, which resets the batch to zero.
  await Promise.resolve()
  enterRow(row(), () => {})
  expect(delays()).toEqual([0, 80, 160, 0])
})

it('is done once, also when the movement is cut short', async () => {
  const done = vi.fn()
  // A rejected finish stands for a cancelled animation; the row must still report done.
  animate.mockReturnValueOnce({ finished: Promise.reject(new Error('cancelled')), cancel: vi.fn() })
  leaveRow(row(), done)
  await vi.waitFor(() => expect(done).toHaveBeenCalledTimes(1))
})

it('changes at once for people who want no motion', () => {
  reducesMotion = true
  const done = vi.fn()
  enterRow(row(), done)
  leaveRow(row(), done)
  popDot(row())
  expect(done).toHaveBeenCalledTimes(2)
  expect(animate).not.toHaveBeenCalled()
})
