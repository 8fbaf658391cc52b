import { promiseTimeout } from '@vueuse/core'
import { backoffMs } from '@shared/backoff'

const INITIAL_BACKOFF_MS = 1000
const MAX_BACKOFF_MS = 5000
/** The wait after an attempt that ended without a failure. */
const RECONNECT_DELAY_MS = 300

/** Follows a stream until it is stopped: connects again whenever it ends, with longer waits while attempts fail. */
export function useRetryingStream() {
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
      let waitMs = RECONNECT_DELAY_MS
      try {
        await runAttempt(signal)
        failures = 0
      } catch (error) {
        if (signal.aborted) return
        if (failures === 0) console.warn('[useRetryingStream] attempt failed:', error)
        waitMs = backoffMs(failures, INITIAL_BACKOFF_MS, MAX_BACKOFF_MS)
        failures += 1
      }
      await promiseTimeout(waitMs)
    }
  }

  return { start, stop }
}
