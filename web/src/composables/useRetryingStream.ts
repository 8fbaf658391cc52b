import { promiseTimeout } from '@vueuse/core'
import { backoffMs } from '@shared/backoff'

export const DEFAULT_INITIAL_BACKOFF_MS = 1000
export const DEFAULT_MAX_BACKOFF_MS = 5000
export const DEFAULT_RECONNECT_DELAY_MS = 300

export type RetryingStreamOptions = {
  initialBackoffMs?: number
  maxBackoffMs?: number
  /** The wait after an attempt that ended without a failure. */
  reconnectDelayMs?: number
}

/** Follows a stream until it is stopped: connects again whenever it ends, with longer waits while attempts fail. */
export function useRetryingStream({
  initialBackoffMs = DEFAULT_INITIAL_BACKOFF_MS,
  maxBackoffMs = DEFAULT_MAX_BACKOFF_MS,
  reconnectDelayMs = DEFAULT_RECONNECT_DELAY_MS,
}: RetryingStreamOptions = {}) {
  let running: AbortController | undefined

  function start(runAttempt: (signal: AbortSignal) => Promise<void>) {
    stop()
    running = new AbortController()
    void follow(runAttempt, running.signal)
  }

  function stop() {
    running?.abort()
    running = undefined
  }

  async function follow(runAttempt: (signal: AbortSignal) => Promise<void>, signal: AbortSignal) {
    let failures = 0
    while (!signal.aborted) {
      let waitMs = reconnectDelayMs
      try {
        await runAttempt(signal)
        failures = 0
      } catch (error) {
        if (signal.aborted) return
        if (failures === 0) console.warn('[useRetryingStream] attempt failed:', error)
        waitMs = backoffMs(failures, initialBackoffMs, maxBackoffMs)
        failures += 1
      }
      await promiseTimeout(waitMs)
    }
  }

  return { start, stop }
}
