import { afterEach, expect, it, vi } from 'vitest'
import { prefetchInIdle } from './idle-prefetch'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

it('loads nothing ahead while the wheel turns, and goes on afterwards', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] })
  vi.stubGlobal('requestIdleCallback', (callback: () => void) => setTimeout(callback, 10))
  const load = vi.fn(() => Promise.resolve())
  prefetchInIdle([load, load])
  for (let notch = 0; notch < 50; notch++) {
    window.dispatchEvent(new Event('wheel'))
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(load).not.toHaveBeenCalled()

  await vi.advanceTimersByTimeAsync(2000)
  expect(load).toHaveBeenCalledTimes(2)
})
