import { shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import { randomUUID } from '@/utils/random-uuid'

/** After this long, the same order is taken for a new wish and no longer for another try. */
const KEY_LIFE_MS = 15 * 60_000

/** Orders that may have reached the server without their answer reaching us. They outlive their dialog. */
const unanswered = new Map<string, { key: string; expiresAt: number }>()

/** The next sending of this order will be another try under this key. */
export function keepKey(order: object, key: string) {
  unanswered.set(JSON.stringify(order), { key, expiresAt: Date.now() + KEY_LIFE_MS })
}

export function forgetKey(order: object) {
  unanswered.delete(JSON.stringify(order))
}

/**
 * Sends an order under its idempotency key. The same order gets the same key until the server has clearly answered it,
 * so trying again never pays twice. `order` is everything that makes it this order, the team included.
 */
export async function sendOnce<Answer>(order: object, send: (idempotencyKey: string) => Promise<Answer>) {
  const earlier = unanswered.get(JSON.stringify(order))
  const key = earlier && earlier.expiresAt > Date.now() ? earlier.key : randomUUID()
  keepKey(order, key)
  try {
    const answer = await send(key)
    forgetKey(order)
    return answer
  } catch (error) {
    if (!shouldPreserveIdempotencyKeyOnError(error)) forgetKey(order)
    throw error
  }
}
