import { promiseTimeout } from '@vueuse/core'
import { shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import type { IsCurrent } from '@/utils/generation'

const RETRY_DELAYS_MS = [500, 1500]

export const MANDATE_ERRORS = {
  'mandate-failed': 'errors.PAYMENT_METHOD_SETUP_FAILED',
  'mandate-incomplete': 'errors.PAYMENT_METHOD_SETUP_INCOMPLETE',
}

/** Confirming a mandate again is harmless, while giving up on a passing failure loses a card that was entered. */
export async function confirmPatiently<Answer>(
  confirm: () => Promise<Answer>,
  isCurrent: IsCurrent,
): Promise<Answer> {
  for (const delay of RETRY_DELAYS_MS) {
    try {
      return await confirm()
    } catch (error) {
      if (!shouldPreserveIdempotencyKeyOnError(error)) throw error
      await promiseTimeout(delay)
      if (!isCurrent()) throw error
    }
  }
  return confirm()
}
