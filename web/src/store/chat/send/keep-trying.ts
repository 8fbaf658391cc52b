import { promiseTimeout } from '@vueuse/core'
import { shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'

const FIRST_DELAY_MS = 1000
const LONGEST_DELAY_MS = 30_000

/** Repeats `attempt` at growing intervals until it succeeds, the server refuses it, or `isNeeded` turns false. */
export async function keepTrying(attempt: () => Promise<unknown>, isNeeded: () => boolean): Promise<void> {
  for (let delay = FIRST_DELAY_MS; isNeeded(); delay = Math.min(2 * delay, LONGEST_DELAY_MS)) {
    try {
      await attempt()
      return
    } catch (failure) {
      if (delay === FIRST_DELAY_MS) console.error('Failed to refresh session messages:', failure)
      if (!shouldPreserveIdempotencyKeyOnError(failure)) return
    }
    await promiseTimeout(delay)
  }
}
