import {
  hasCancelHint,
  hasNegativeCheckoutReturnHint,
  hasPositiveCheckoutReturnHint,
  parsePaymentMethodSetupReturnQuery,
} from '@/utils/payment-return'
import { firstQueryValue } from '@/utils/query-values'
import { trimmedText } from '@/utils/records'

export type CheckoutReturn = ReturnType<typeof readCheckoutReturn>

/** Reads from the address what has come back from a provider's page. */
export function readCheckoutReturn(query: Record<string, unknown>) {
  const intentId = firstQueryValue(query.intent_id)
  const subscriptionInvoiceId = firstQueryValue(query.subscription_invoice_id)
  const flow = firstQueryValue(query.flow).toLowerCase()
  const isSetup = !!parsePaymentMethodSetupReturnQuery(query)
  const isPastDue = !isSetup && flow === 'past-due'
  const isPlan = !isSetup && !isPastDue && (!!subscriptionInvoiceId || flow === 'subscription')
  // Without an intent, the server could only say that some plan is active, perhaps the one that the team had before.
  const isPlanCancel = isPlan && !intentId && hasCancelHint(query)
  const isCancelled = isPlanCancel || query.checkout === 'cancel'
  const isSubscription = isPlan && !isPlanCancel
  const purchase = isSubscription ? 'subscription' : 'topup'
  const isIntentReturn =
    !isSetup && (!!intentId || isSubscription || (isPastDue && !isCancelled && !!subscriptionInvoiceId))
  return {
    flow: isPastDue ? flow : purchase,
    intentId,
    invoiceId: firstQueryValue(query.invoice_id),
    subscriptionInvoiceId,
    teamId: trimmedText(query.team_id),
    isSetup,
    isPastDue,
    isSubscription,
    /** There is a payment to ask the server about. */
    isIntentReturn,
    isCancelled,
    isTopUpCancel: isCancelled && flow === 'topup',
    hasPositiveHint: hasPositiveCheckoutReturnHint(query),
    hasNegativeHint: hasNegativeCheckoutReturnHint(query),
  }
}
