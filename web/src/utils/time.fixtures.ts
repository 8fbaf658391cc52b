import { vi } from 'vitest'

/** Moves the faked clock on, and runs what becomes due meanwhile. */
export const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

/** With the real clock: resolves after every promise that waits for no timer. */
export const settled = () => new Promise<void>((resolve) => setTimeout(resolve))
