/** What a team may do with its subscriptions, and when a payment has taken effect on them. */
import { formatDate } from '@/utils/date-time'
import type { Translate } from '@/utils/translate'
import { billingPeriodName, usablePrice } from './billing-periods'
import type { Invoice, StorefrontCard, Subscription, SubscriptionItem } from './billing-types'
import type { PaymentMethodSetupConfirmation } from './payment-types'
import {
  currentSubscriptionItem,
  isDefaultPlanSubscription,
  isRecurringSubscriptionDriver,
  isSubscriptionPausedAtPeriodEnd,
  pickPrimarySubscription,
  planNameOf,
  planPriceOf,
} from './subscription-models'

type MaybeSubscription = Subscription | null | undefined
type Subscriptions = readonly Subscription[] | null | undefined

/** An empty text counts as not given. */
export interface SettlementTarget {
  /**
   * When given, only this subscription can settle the target; without it, one fitting
   * platform-billed subscription in the list is enough.
   */
  subscriptionId?: string
  /** Has no effect: a subscription that waits on any invoice has not settled. */
  subscriptionInvoiceId?: string
  expectedPlanId?: string
  /**
   * Compared only together with expectedPlanId; a match by name ignores it.
   */
  expectedBillingInterval?: string
  expectedPlanName?: string
}

export type SetupOutcome =
  | { kind: 'saved-retry-failed'; failureCode?: string }
  | {
      kind:
        | 'mandate-failed'
        | 'mandate-incomplete'
        | 'saved-and-paid'
        | 'saved-retry-action'
        | 'saved-retry-processing'
        | 'saved'
    }

/** How long a plan stays active after its renewal has failed. */
export const GRACE_PERIOD_MS = 72 * 3600_000

const NON_TERMINAL_RECURRING_STATUSES = new Set([
  'SUBSCRIPTION_STATUS_ACTIVE',
  'SUBSCRIPTION_STATUS_PAST_DUE',
  'SUBSCRIPTION_STATUS_SUSPENDED',
  'SUBSCRIPTION_STATUS_PROVISIONING',
])

const folded = (text: string | undefined) => text?.trim().toLowerCase() ?? ''
const isActive = (subscription: MaybeSubscription) => subscription?.status === 'SUBSCRIPTION_STATUS_ACTIVE'
const isPlatformBilled = ({ driver }: Subscription) => driver === 'SUBSCRIPTION_DRIVER_PLATFORM_BILLING'
/**
 * Ids are trimmed, so a blank one counts as no invoice. An upgrade invoice and a renewal invoice
 * both hold back a change of plan and settlement.
 */
const waitsOnInvoice = (subscription: MaybeSubscription) =>
  !!(subscription?.active_upgrade_invoice_id?.trim() || subscription?.active_renewal_invoice_id?.trim())
const activeItems = ({ items }: Subscription) =>
  items?.filter(({ status }) => status === 'SUBSCRIPTION_ITEM_STATUS_ACTIVE') ?? []

/**
 * Filters before it looks for the effective base, so an effective base that doesn't fit can't hide
 * a fitting subscription. Without a fitting effective base the first fit in list order wins; an
 * empty or missing list gives undefined.
 */
function pickBase(subscriptions: Subscriptions, fits: (subscription: Subscription) => boolean) {
  const fitting = subscriptions?.filter(fits)
  return fitting?.find(({ effective_base }) => effective_base === true) ?? fitting?.[0]
}

export const isRecurringSubscription = (subscription: MaybeSubscription) =>
  isRecurringSubscriptionDriver(subscription?.driver)

/**
 * Tests for the two ended statuses rather than for the good ones, so a missing or unfamiliar
 * status counts as live.
 */
export const isLiveSubscription = ({ status }: Subscription) =>
  status !== 'SUBSCRIPTION_STATUS_CANCELLED' && status !== 'SUBSCRIPTION_STATUS_EXPIRED'

/**
 * A missing status becomes an empty text, which is not in the set and so doesn't block. A
 * fixed-term grant doesn't block either, because its driver is not a recurring one.
 */
export const blocksNewCheckout = (subscriptions: Subscriptions) =>
  !!subscriptions?.some(
    (each) => isRecurringSubscription(each) && NON_TERMINAL_RECURRING_STATUSES.has(each.status ?? ''),
  )

export const canChangePlan = (subscription: MaybeSubscription) =>
  isRecurringSubscription(subscription) && isActive(subscription) && !waitsOnInvoice(subscription)

export const isPastDueManageableSubscription = (subscription: MaybeSubscription) =>
  isRecurringSubscription(subscription) && subscription?.status === 'SUBSCRIPTION_STATUS_PAST_DUE'

export const pickPlatformBillingSubscription = (subscriptions: Subscriptions) =>
  pickBase(subscriptions, (each) => isPlatformBilled(each) && isLiveSubscription(each))

/** The subscription whose plan this client changes, cancels and resumes. */
export const pickManagedSubscription = (subscriptions: Subscriptions) =>
  pickPlatformBillingSubscription(subscriptions) ??
  pickBase(subscriptions, (each) => each.driver === 'SUBSCRIPTION_DRIVER_STRIPE' && isActive(each))

/**
 * Tries in turn a live platform-billed subscription, a past-due primary one, and an active Stripe
 * one. The middle step is needed for Stripe: pickManagedSubscription takes a Stripe subscription
 * only while it is active, so a past-due one would otherwise be missed.
 */
export function pickCancelableSubscription(subscriptions: Subscriptions) {
  const platform = pickPlatformBillingSubscription(subscriptions)
  if (platform) return platform
  const primary = pickPrimarySubscription(subscriptions)
  if (isPastDueManageableSubscription(primary)) return primary
  const managed = pickManagedSubscription(subscriptions)
  return isSubscriptionPausedAtPeriodEnd(managed) ? undefined : managed
}

export function activeSubscriptionPlanId(subscription: MaybeSubscription): string {
  const item = currentSubscriptionItem(subscription)
  return item?.plan_id || item?.plan?.plan_id || ''
}

/** A paid plan that was granted until a date. The free plan has the same driver, but doesn't count. */
export function isFixedTermGrantSubscription(subscription: MaybeSubscription): boolean {
  if (subscription?.driver !== 'SUBSCRIPTION_DRIVER_PLATFORM_FIXED_TERM' || !isActive(subscription))
    return false
  // A given origin decides alone. The checks below are only for subscriptions without one.
  if (subscription.origin?.trim()) return !isDefaultPlanSubscription(subscription)
  const item = currentSubscriptionItem(subscription)
  // A plan whose code or name is "free", in upper or lower case, is no grant; another plan still
  // needs an end date or a usable price to count as one.
  if ([item?.plan?.code, item?.plan?.name].map(folded).includes('free')) return false
  return !!(subscription.current_period_end || usablePrice(item?.price?.list_price_cents))
}

/**
 * A missing interval on either side counts as a match, so an item is ruled out only when both are
 * known: P1M against P1Y fails, P1M against nothing passes.
 */
const isOnInterval = (item: SubscriptionItem | undefined, interval: string | undefined) =>
  !interval || !item?.price?.billing_interval_iso8601 || item.price.billing_interval_iso8601 === interval

function hasExpectedPlan(subscription: Subscription, target: SettlementTarget): boolean {
  const { expectedPlanId, expectedBillingInterval, expectedPlanName } = target
  // The id decides alone: the storefront's name of a plan is translated, the subscription's is not.
  if (expectedPlanId) {
    // Looks at active items only, so an ended item of the former plan can't pass for the new one.
    // Plan and interval must match on the same item.
    return activeItems(subscription).some(
      (item) =>
        [item.plan_id, item.plan?.plan_id].includes(expectedPlanId) &&
        isOnInterval(item, expectedBillingInterval),
    )
  }
  // No expected name accepts whatever plan there is. " Pro" matches "pro", but an expected name of
  // only spaces matches nothing, since the plan's own name must not be empty.
  const name = folded(planNameOf(subscription))
  return !expectedPlanName || (!!name && name === folded(expectedPlanName))
}

/** Whether a checkout or a change of plan has taken effect. */
export const isSettledPlatformSubscription = (subscriptions: Subscriptions, target: SettlementTarget = {}) =>
  !!subscriptions?.some(
    (each) =>
      (!target.subscriptionId || each.subscription_id === target.subscriptionId) &&
      isPlatformBilled(each) &&
      isActive(each) &&
      !waitsOnInvoice(each) &&
      activeItems(each).length > 0 &&
      hasExpectedPlan(each, target),
  )

/** Which renewal invoice was paid does not matter: the subscription must wait on none. */
export const isSettledPastDueSubscription = (
  subscriptions: Subscriptions,
  _paidInvoiceId?: string,
  subscriptionId?: string,
) =>
  !!subscriptions?.some(
    (each) =>
      (subscriptionId ? each.subscription_id === subscriptionId : isPlatformBilled(each)) &&
      isActive(each) &&
      !each.active_renewal_invoice_id?.trim() &&
      activeItems(each).length > 0,
  )

/**
 * Prefers the open invoice that the subscription names, then the first open renewal invoice, and
 * falls back to the plan's price when the invoice doesn't yield both an amount and a currency.
 * Null when that price is missing or not above zero.
 */
export function resolvePastDueInvoiceAmount(
  invoices: readonly Invoice[] | null | undefined,
  subscription: MaybeSubscription,
): { cents: number; currency: string } | null {
  const open = invoices?.filter(({ status }) => status === 'INVOICE_STATUS_OPEN') ?? []
  const renewalId = subscription?.active_renewal_invoice_id?.trim()
  // The test of renewalId keeps an invoice without an id from matching a subscription without a
  // renewal invoice, where undefined would equal undefined.
  const renewal =
    open.find(({ invoice_id }) => renewalId && invoice_id === renewalId) ??
    open.find(({ correlation_type }) => folded(correlation_type) === 'subscription_renewal')
  // The ?? operator passes over only null and undefined, so an outstanding amount of 0 is not
  // replaced by the full amount_due.
  const cents = usablePrice(renewal?.outstanding_amount ?? renewal?.amount_due ?? renewal?.total_amount)
  const currency = renewal?.currency?.trim().toUpperCase()
  if (cents && currency) return { cents, currency }
  const price = planPriceOf(subscription)
  return price && price.cents > 0 ? { cents: price.cents, currency: price.currency } : null
}

/** The day on which the plan of a past-due subscription ends; empty when that is not known. */
export function graceDeadlineText(subscription: MaybeSubscription): string {
  // A missing or unreadable date parses to NaN. Otherwise 72 hours are added: past due since
  // Monday 10:00 gives Thursday 10:00, of which the text shows the day.
  const since = Date.parse(subscription?.past_due_since ?? '')
  return Number.isNaN(since) ? '' : formatDate(new Date(since + GRACE_PERIOD_MS))
}

export function isPastDueCurrentCard(card: StorefrontCard, subscription: MaybeSubscription): boolean {
  if (!isPastDueManageableSubscription(subscription)) return false
  if (card.state === 'STOREFRONT_CARD_STATE_CURRENT') return true
  // Reached when the card's state doesn't settle it. The card must then offer the same plan, and
  // the same interval where both are known; the check of planId keeps two empty ids from matching.
  const planId = activeSubscriptionPlanId(subscription)
  return (
    !!planId &&
    planId === card.target_plan_id &&
    isOnInterval(currentSubscriptionItem(subscription), card.period_iso8601)
  )
}

/**
 * Eligibility blocks only when it is explicitly false; a card without that field can still be
 * bought.
 */
export const canCheckout = (card: StorefrontCard) =>
  card.cta_kind === 'STOREFRONT_CTA_KIND_SUBSCRIBE' &&
  !!card.target_plan_id &&
  !!card.period_iso8601 &&
  card.is_default_plan !== true &&
  card.state !== 'STOREFRONT_CARD_STATE_CURRENT' &&
  card.state !== 'STOREFRONT_CARD_STATE_INCLUDED' &&
  card.eligibility?.eligible !== false

/** What will happen to the current plan, for the line under it. */
export function scheduleNoteOf(subscription: MaybeSubscription, t: Translate): string {
  if (!subscription || subscription.status === 'SUBSCRIPTION_STATUS_PAST_DUE') return ''
  if (isDefaultPlanSubscription(subscription)) return ''
  // A pending change comes before the end of a grant or a cancellation. It is announced only when
  // both its plan name and its date can be shown; otherwise the later cases apply.
  const change = subscription.pending_change
  const changeDate = formatDate(change?.effective_at)
  if (change?.target_plan_name && changeDate) {
    const period = billingPeriodName(change.target_billing_interval, t)
    const key = period ? 'billing.plans.scheduledChangeWithPeriod' : 'billing.plans.scheduledChange'
    return t(key, { plan: change.target_plan_name, period, date: changeDate })
  }
  if (isFixedTermGrantSubscription(subscription)) {
    const date = formatDate(subscription.current_period_end)
    return date && t('billing.plans.fixedTermExpiresOn', { date })
  }
  return isSubscriptionPausedAtPeriodEnd(subscription) ? t('billing.plans.cancelAtPeriodEnd') : ''
}

export function classifyConfirmPaymentMethodSetup(answer: PaymentMethodSetupConfirmation): SetupOutcome {
  const { mandate_status: mandate, retry_intent: retry } = answer
  if (mandate === 'PAYMENT_MANDATE_STATUS_REVOKED' || mandate === 'PAYMENT_MANDATE_STATUS_EXPIRED') {
    return { kind: 'mandate-failed' }
  }
  if (mandate !== 'PAYMENT_MANDATE_STATUS_ACTIVE') return { kind: 'mandate-incomplete' }
  // No retry flag and no intent means that only the payment method was saved. If the flag is set
  // but the intent is missing, the switch gets undefined and reports the retry as processing.
  if (!answer.open_invoice_retried && !retry) return { kind: 'saved' }
  switch (retry?.status) {
    case 'PAYMENT_INTENT_STATUS_SUCCEEDED':
      return { kind: 'saved-and-paid' }
    case 'PAYMENT_INTENT_STATUS_REQUIRES_ACTION':
      return { kind: 'saved-retry-action' }
    case 'PAYMENT_INTENT_STATUS_FAILED':
    case 'PAYMENT_INTENT_STATUS_CANCELLED':
      return { kind: 'saved-retry-failed', failureCode: retry.failure_code }
    default:
      return { kind: 'saved-retry-processing' }
  }
}
