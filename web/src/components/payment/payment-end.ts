/** The sentences that say how a payment has ended. */
import type { PaymentEnd } from '@/composables/api/billing/settlement-polls'
import { renderI18nMessage } from '@/i18n/catalogs'
import { resolvePaymentDeclineMessage } from '@/utils/payment-decline'

const PLAN_SENTENCES = {
  paid: 'billing.checkoutReturn.confirmed',
  failed: 'errors.PAYMENT_DECLINED',
  cancelled: 'billing.checkoutReturn.cancelled',
  open: 'billing.checkoutReturn.stillProcessing',
}
const SENTENCES: Record<string, typeof PLAN_SENTENCES> = {
  subscription: PLAN_SENTENCES,
  'past-due': {
    paid: 'billing.pastDue.paidToast',
    failed: 'billing.topUp.return.failed',
    cancelled: 'billing.topUp.return.cancelled',
    open: 'billing.checkoutReturn.stillProcessing',
  },
  topup: {
    paid: 'billing.topUp.return.credited',
    failed: 'billing.topUp.return.failed',
    cancelled: 'billing.topUp.return.cancelled',
    open: 'billing.topUp.return.stillProcessing',
  },
}

export function sentenceFor(flow: string, end: PaymentEnd, workspace: string, failureCode = ''): string {
  if (end === 'failed' && failureCode.trim())
    return resolvePaymentDeclineMessage(failureCode, renderI18nMessage)
  return renderI18nMessage((SENTENCES[flow] ?? PLAN_SENTENCES)[end], { workspace })
}
