/** The providers that take a payment, the top-up of the wallet, and the state of a single payment. */
import { refDebounced } from '@vueuse/core'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { currentTeamId, getCurrentTeamId } from '@/lib/api-client'
import { clientPlatformError, forTeam, platformJson } from '@/lib/platform-api'
import { useQuery } from '@/lib/query'
import { BILLING_CHECKOUT_RETURN_PATH } from '@/utils/payment-return'
import { isRecord, trimmedText } from '@/utils/records'
import { createTeamPlaceholder, schedulePostSettlementBillingRefresh } from './billing/billing-cache'
import {
  paymentChoiceFields,
  requireTeam,
  scopedBillingPost,
  useBillingMutation,
} from './billing/billing-calls'
import { centsOf, safeHttpsUrl } from './billing/billing-formatters'
import type {
  CheckoutDescriptor,
  CheckoutResult,
  PaymentChoice,
  PaymentIntent,
  PaymentOptions,
  PaymentProviderOption,
} from './billing/payment-types'

/**
 * The typed amount must rest this long before it reaches the query key, which spares a request for
 * each keystroke.
 */
const AMOUNT_DEBOUNCE_MS = 300

/**
 * Cuts off fractions and lifts negatives to zero: 1999.9 from `centsOf` becomes 1999, and -5
 * becomes 0.
 */
const wholeAmount = (amount: number) => Math.max(0, Math.trunc(centsOf(amount)))

/** The error for an unreadable answer. It counts as a passing failure, since the payment may have been made. */
const malformedAnswer = () => clientPlatformError(502)

/**
 * A `SyntaxError` here means that the body was not valid JSON. Other errors pass through
 * unchanged. The `never` return type keeps the result type intact when this is used in `catch`.
 */
function rejectUnreadable(error: unknown): never {
  throw error instanceof SyntaxError ? malformedAnswer() : error
}

/** An amount of 0 stands for one that is not known yet. */
export async function fetchPaymentOptions(
  amountCents: number,
  teamId = getCurrentTeamId(),
): Promise<PaymentOptions> {
  const answer = await platformJson<Partial<PaymentOptions>>(
    `/finance/payment/options?amount_cents=${wholeAmount(amountCents)}`,
    forTeam(teamId),
  )
  // Missing fields get the cautious reading: no providers, and self-serve billing closed.
  return {
    providers: answer.providers ?? [],
    self_serve_billing_open: answer.self_serve_billing_open ?? false,
  }
}

export function usePaymentOptions(
  amountCents: MaybeRefOrGetter<number>,
  enabled: MaybeRefOrGetter<boolean> = true,
) {
  // The amount is made whole before the delay, so edits that change only a fraction of a cent do
  // not start a new read.
  const settledAmount = refDebounced(
    computed(() => wholeAmount(toValue(amountCents))),
    AMOUNT_DEBOUNCE_MS,
  )
  const { placeholderData, remember } = createTeamPlaceholder<PaymentOptions>()
  const read = useQuery(() => {
    const teamId = currentTeamId.value
    const amount = settledAmount.value
    return {
      key: ['billing', teamId, 'payment-options', amount],
      enabled: toValue(enabled),
      placeholderData,
      // The answer is remembered under the team captured with the key, even if the user has
      // switched teams since.
      query: async () => remember(teamId, await fetchPaymentOptions(amount, teamId)),
    }
  })
  // Keep the last answer after a failed read, so that the order stays on screen while the user types the amount.
  return { ...read, data: computed(() => read.data.value ?? placeholderData()) }
}

/** Whether the provider takes the typed amount. The server's `available` may still be that of the amount before. */
export function amountWithinProviderRange(
  option: PaymentProviderOption | null | undefined,
  amountCents: number,
) {
  // The minimum is at least 1, so an amount of 0 is refused even when the provider states no
  // minimum.
  if (!option || amountCents < Math.max(centsOf(option.min_amount_cents), 1)) return false
  const max = centsOf(option.max_amount_cents)
  // A maximum of 0 or less means no upper limit. With a minimum of 500 and a maximum of 0, 499
  // fails while 500 and 100000 pass.
  return max <= 0 || amountCents <= max
}

/** The providers that can charge a saved method later, at each renewal. */
export const filterSubscriptionProviders = (providers: readonly PaymentProviderOption[]) =>
  providers.filter(
    (option) => option.provider_code && option.supports_mit === true && option.available !== false,
  )

/**
 * Falls back to the first provider when none is marked, and gives undefined for an empty list. It
 * does not filter, so the caller passes only providers that suit.
 */
export const pickDefaultSubscriptionProvider = (providers: readonly PaymentProviderOption[]) =>
  providers.find((option) => option.is_default_subscription === true) ?? providers[0]

export function resolveTopupCheckoutDescriptor(answer: CheckoutResult): CheckoutDescriptor | undefined {
  // A checkout without a `mount_kind` cannot be mounted, so the plain payment link is tried next.
  if (answer.checkout?.mount_kind) return answer.checkout
  return trimmedText(answer.payment_url)
    ? { mount_kind: 'REDIRECT_URL', redirect_url: answer.payment_url }
    : undefined
}

export async function createWalletTopup(
  input: { amountCents: number } & PaymentChoice,
  teamId = getCurrentTeamId(),
): Promise<CheckoutResult> {
  const path = '/finance/wallet/topup'
  requireTeam(path, teamId)
  const choice = paymentChoiceFields(input)
  // Fails before anything is sent: a top-up needs a saved payment method or a provider to charge.
  if (!choice.payment_instrument_id && !choice.provider_code)
    throw clientPlatformError(400, 'TAVRO_INVALID_ARGUMENT')
  const body = {
    amount_cents: String(Math.trunc(input.amountCents)),
    ...choice,
    return_path: BILLING_CHECKOUT_RETURN_PATH,
  }
  const answer = await scopedBillingPost<CheckoutResult>(path, body, teamId).catch(rejectUnreadable)
  // The declared type is not checked at run time, so the body must prove to be a record before its
  // fields are read.
  if (!isRecord(answer as unknown)) throw malformedAnswer()
  // A blank link is allowed, since not every answer needs one, but a link that is present must be
  // a valid HTTPS address.
  if (trimmedText(answer.payment_url) && !safeHttpsUrl(answer.payment_url)) throw malformedAnswer()
  // A payment that is already through needs neither an intent nor a checkout, so this comes before
  // the check for them.
  if (answer.status === 'SUCCEEDED') return answer
  // Any other answer must give the caller something to go on with, either an intent to follow or a
  // checkout to show.
  if (!answer.intent_id && !answer.checkout) throw malformedAnswer()
  const checkout = answer.checkout ?? resolveTopupCheckoutDescriptor(answer)
  // A checkout brings a `redirect_url` of its own, which the check of `payment_url` above did not
  // cover.
  if (checkout?.mount_kind === 'REDIRECT_URL' && !safeHttpsUrl(checkout.redirect_url)) throw malformedAnswer()
  return { ...answer, checkout }
}

export const useCreateWalletTopup = () =>
  useBillingMutation(createWalletTopup, {
    // A top-up that still awaits payment does not pass this test, as the balance has not changed
    // yet.
    after: ({ status }) => status === 'SUCCEEDED',
    effect: schedulePostSettlementBillingRefresh,
  })

export async function getPaymentIntent(
  intentId: string,
  teamId = getCurrentTeamId(),
  signal?: AbortSignal,
): Promise<PaymentIntent> {
  const path = `/finance/payment/intents/${encodeURIComponent(intentId)}`
  requireTeam(path, teamId)
  const answer = await platformJson<{ intent?: PaymentIntent } | null>(path, {
    ...forTeam(teamId),
    signal,
  }).catch(rejectUnreadable)
  // Callers go by the status, so an intent without one is treated like an unreadable answer.
  if (!answer?.intent?.status) throw malformedAnswer()
  return answer.intent
}
