/** What the billing page says about the team's current plan. */
import type { BadgeVariant } from '@tavro/ui'
import { formatMoney } from '@/composables/api/billing/billing-formatters'
import { billingPeriodSuffix } from '@/composables/api/billing/billing-periods'
import type { Subscription, SubscriptionDiscount } from '@/composables/api/billing/billing-types'
import {
  type DiscountContext,
  formatActiveSubscriptionDiscountsList,
  resolveSubscriptionNextRenewalQuote,
} from '@/composables/api/billing/subscription-discounts'
import { isSubscriptionPausedAtPeriodEnd, planPriceOf } from '@/composables/api/billing/subscription-models'
import { isRecurringSubscription, scheduleNoteOf } from '@/composables/api/billing/subscription-rules'
import { formatDate } from '@/utils/date-time'
import type { Translate } from '@/utils/translate'

const STATUSES = new Map<string | undefined, [BadgeVariant, string]>([
  ['SUBSCRIPTION_STATUS_PAST_DUE', ['warning', 'pastDue']],
  ['SUBSCRIPTION_STATUS_SUSPENDED', ['destructive', 'suspended']],
  ['SUBSCRIPTION_STATUS_CANCELLED', ['secondary', 'cancelled']],
  ['SUBSCRIPTION_STATUS_EXPIRED', ['secondary', 'expired']],
  ['SUBSCRIPTION_STATUS_PENDING_ACTIVATION', ['default', 'pending']],
  ['SUBSCRIPTION_STATUS_PROVISIONING', ['default', 'provisioning']],
])

export function subStatusMeta(status: string | undefined, t: Translate) {
  // A status without an entry gets a neutral badge and the 'unknown' label, so the raw value is
  // not shown.
  const [tone, key] = STATUSES.get(status) ?? ['default', 'unknown']
  return { tone, label: t(`billing.subStatus.${key}`) }
}

/**
 * Returns an empty string when no price is known, which is kept apart from a price of 0, shown as
 * free.
 */
export function planPriceLabel(subscription: Subscription, walletCurrency: string | undefined, t: Translate) {
  const price = planPriceOf(subscription, walletCurrency)
  if (!price) return ''
  if (price.cents === 0) return t('billing.planFree')
  return formatMoney(price.cents, price.currency) + billingPeriodSuffix(price.interval, t)
}

/**
 * A renewal date is given only for an active, recurring plan that is not set to pause at the end
 * of its period.
 */
export function planScheduleNote(subscription: Subscription, t: Translate): string {
  const renews =
    isRecurringSubscription(subscription) &&
    subscription.status === 'SUBSCRIPTION_STATUS_ACTIVE' &&
    !isSubscriptionPausedAtPeriodEnd(subscription)
  const date = renews ? formatDate(subscription.current_period_end) : ''
  // A schedule note takes precedence over the renewal date. With neither, the result is empty,
  // because an empty date stops the second half.
  return scheduleNoteOf(subscription, t) || (date && t('billing.changePlan.nextRenewalOn', { date }))
}

/**
 * The keys double as the banner states that carry a sentence, so a new one here also extends the
 * DiscountBanner type.
 */
const SENTENCES = {
  'paused-cancel': 'billing.discount.savedOnCancelled',
  'account-credit': 'billing.discount.accountAvailable',
  'active-renewal-summary': 'billing.inviteCode.nextRenewalDiscount',
}

/**
 * The state tells the two shapes apart: 'active-renewal' has formatted amounts, the others have a
 * text.
 */
export type DiscountBanner = { muted: boolean; summary: string } & (
  | { state: keyof typeof SENTENCES; text: string }
  | { state: 'active-renewal'; formattedDue: string; formattedSubtotal: string }
)

/**
 * Goes from the most restricted case to the fullest: no banner, a sentence about saved or
 * available discounts, and finally the amounts of the next renewal. Each step relies on the
 * earlier ones having returned.
 */
export function planDiscountBanner(
  subscription: Subscription,
  walletCurrency: string | undefined,
  t: Translate,
): DiscountBanner | null {
  if (subscription.driver === 'SUBSCRIPTION_DRIVER_STRIPE') return null
  const all = subscription.active_discounts ?? []
  // The renewal's own currency comes first, then the plan's, and the wallet's last, so a yen plan
  // is not described in the wallet's dollars.
  const currency =
    subscription.next_renewal_currency ||
    planPriceOf(subscription, walletCurrency)?.currency ||
    walletCurrency
  const summarize = (discounts: SubscriptionDiscount[], context: DiscountContext) =>
    formatActiveSubscriptionDiscountsList(discounts, currency, t, context)
  // An empty summary gives no banner, which spares callers a sentence without a discount in it.
  const sentence = (state: keyof typeof SENTENCES, summary: string) =>
    summary
      ? { state, summary, muted: state === 'paused-cancel', text: t(SENTENCES[state], { summary }) }
      : null

  // Tested before the renewal logic, since a plan that stops at the end of its period has no
  // renewal to promise a discount on.
  if (isSubscriptionPausedAtPeriodEnd(subscription))
    return sentence('paused-cancel', summarize(all, 'standby'))
  // The flag is optional. If no discount has it, all are taken to apply; once one does, those
  // without a true flag are left out.
  const isMarked = all.some((discount) => typeof discount.applies_to_next_renewal === 'boolean')
  const atRenewal = isMarked ? all.filter((discount) => discount.applies_to_next_renewal) : all
  // Here the summary names all discounts, including those not meant for the next renewal, because
  // they are presented as available.
  if (!isRecurringSubscription(subscription) || atRenewal.length === 0) {
    return sentence('account-credit', summarize(all, 'standby'))
  }
  const summary = summarize(atRenewal, 'renewal')
  const quote = resolveSubscriptionNextRenewalQuote(subscription, walletCurrency)
  // Without a quote the discount is still named, but no amount is promised.
  if (!quote || !summary) return sentence('active-renewal-summary', summary)
  return {
    state: 'active-renewal',
    muted: false,
    summary,
    formattedDue: formatMoney(quote.amountDueMinor, quote.currency),
    formattedSubtotal: formatMoney(quote.subtotalMinor, quote.currency),
  }
}
