import { shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import { randomUUID } from '@/utils/random-uuid'

/** After this long, the same order is taken for a new wish and no longer for another try. */
const KEY_LIFE_MS = 15 * 60_000

/** Orders that may have reached the server without their answer reaching us. They outlive their dialog. */
const unanswered = new Map<string, { key: string; expiresAt: number }>()

/**
 * Sends an order under its idempotency key. The same order gets the same key until the server has clearly answered it,
 * so trying again never pays twice. `order` is everything that makes it this order, the team included.
 */
export async function sendOnce<Answer>(order: object, send: (idempotencyKey: string) => Promise<Answer>) {
  const id = JSON.stringify(order)
  const earlier = unanswered.get(id)
  const key = earlier && earlier.expiresAt > Date.now() ? earlier.key : randomUUID()
  unanswered.set(id, { key, expiresAt: Date.now() + KEY_LIFE_MS })
  try {
    const answer = await send(key)
    unanswered.delete(id)
    return answer
  } catch (error) {
    if (!shouldPreserveIdempotencyKeyOnError(error)) unanswered.delete(id)
    throw error
  }
}
