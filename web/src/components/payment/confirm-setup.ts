import { toast } from '@tavro/ui'
import { promiseTimeout } from '@vueuse/core'
import type { SetupOutcome } from '@/composables/api/billing/subscription-rules'
import { shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import type { IsCurrent } from '@/utils/generation'
import { resolvePaymentDeclineMessage } from '@/utils/payment-decline'
import type { Translate } from '@/utils/translate'

const RETRY_DELAYS_MS = [500, 1500]

export const MANDATE_ERRORS = {
  'mandate-failed': 'errors.PAYMENT_METHOD_SETUP_FAILED',
  'mandate-incomplete': 'errors.PAYMENT_METHOD_SETUP_INCOMPLETE',
}

const SAVED_TOASTS = {
  saved: ['success', 'billing.paymentMethods.savedToast'],
  'saved-and-paid': ['success', 'billing.pastDue.paidToast'],
  'saved-retry-action': ['info', 'billing.changePlan.actionRequiredHint'],
  'saved-retry-processing': ['info', 'billing.checkoutReturn.stillProcessing'],
} as const

export function toastSetupOutcome(outcome: SetupOutcome, t: Translate) {
  if (outcome.kind === 'mandate-failed' || outcome.kind === 'mandate-incomplete') {
    toast.error(t(MANDATE_ERRORS[outcome.kind]))
  } else if (outcome.kind === 'saved-retry-failed') {
    const reason = resolvePaymentDeclineMessage(outcome.failureCode, t)
    toast.error(t('billing.paymentMethods.savedButRetryFailed', { reason }))
  } else {
    const [tone, key] = SAVED_TOASTS[outcome.kind]
    toast[tone](t(key))
  }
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
