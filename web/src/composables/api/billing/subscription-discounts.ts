/** Describes the discounts of a subscription, and computes what the next renewal costs with them. */
import type { Translate } from '@/utils/translate'
import { formatMoney, formatPercentOff } from './billing-formatters'
import type { Subscription, SubscriptionDiscount } from './billing-types'
import { isSubscriptionPausedAtPeriodEnd, type PlanPrice, planPriceOf } from './subscription-models'

/** "standby" is for a discount that the next renewal will not use. */
export type DiscountContext = 'renewal' | 'standby'
export type NextRenewalQuote = { subtotalMinor: number; amountDueMinor: number; currency: string }
type MaybeDiscount = SubscriptionDiscount | null | undefined

const WHOLE_IN_BPS = 10_000

/** 0 for any discount that is no percentage. */
export const basisPointsOff = ({ discount_type, percent_off_bps }: SubscriptionDiscount) =>
  discount_type === 'COUPON_DISCOUNT_TYPE_PERCENTAGE' && typeof percent_off_bps === 'number'
    ? Math.max(0, percent_off_bps)
    : 0

export function formatActiveSubscriptionDiscountOff(discount: MaybeDiscount, fallbackCurrency?: string) {
  if (!discount) return ''
  if (basisPointsOff(discount)) return formatPercentOff(basisPointsOff(discount))
  if (!(Number(discount.amount_off_minor) > 0)) return ''
  return `-${formatMoney(discount.amount_off_minor, discount.currency_code || fallbackCurrency)}`
}

export function formatActiveDiscountDuration(
  discount: MaybeDiscount,
  t: Translate,
  context: DiscountContext = 'renewal',
): string {
  if (!discount) return ''
  if (discount.duration === 'COUPON_DURATION_FOREVER') return t('billing.discount.durationForever')
  const count = discount.remaining_cycles ?? Number.NaN
  if (count > 1) return t('billing.discount.durationRepeating', { count })
  if (count <= 0 || (count !== 1 && discount.duration !== 'COUPON_DURATION_ONCE')) return ''
  return t(
    context === 'standby' ? 'billing.discount.durationOnceStandby' : 'billing.discount.durationOnceRenewal',
  )
}

export function formatActiveSubscriptionDiscountSummary(
  discount: MaybeDiscount,
  fallbackCurrency?: string,
  { t, context }: { t?: Translate; context?: DiscountContext } = {},
): string {
  const name = discount?.coupon_name?.trim() || discount?.promotion_code?.trim() || ''
  const meta = [
    formatActiveSubscriptionDiscountOff(discount, fallbackCurrency),
    t && formatActiveDiscountDuration(discount, t, context),
  ]
    .filter(Boolean)
    .join(' · ')
  if (!name || !meta) return name || meta
  return t ? t('billing.discount.itemWithMeta', { name, meta }) : `${name} (${meta})`
}

export const formatActiveSubscriptionDiscountsList = (
  discounts: readonly SubscriptionDiscount[] | null | undefined,
  fallbackCurrency?: string,
  t?: Translate,
  context?: DiscountContext,
) =>
  (discounts ?? [])
    .map((discount) => formatActiveSubscriptionDiscountSummary(discount, fallbackCurrency, { t, context }))
    .filter(Boolean)
    .join(' · ')

function deductionOf(discount: SubscriptionDiscount, price: PlanPrice): number {
  const basisPoints = Math.min(basisPointsOff(discount), WHOLE_IN_BPS)
  if (basisPoints) return Math.round((price.cents * basisPoints) / WHOLE_IN_BPS)
  const isSameCurrency =
    (discount.currency_code || price.currency).toUpperCase() === price.currency.toUpperCase()
  if (discount.discount_type !== 'COUPON_DISCOUNT_TYPE_FIXED_AMOUNT' || !isSameCurrency) return 0
  return Math.round(Number(discount.amount_off_minor ?? 0))
}

function discountedQuote(subtotalMinor: number, amountDueMinor: number, currency?: string) {
  const isDiscounted = Number.isFinite(subtotalMinor) && amountDueMinor >= 0 && amountDueMinor < subtotalMinor
  return currency && isDiscounted ? { subtotalMinor, amountDueMinor, currency } : null
}

/** Null when the next renewal is not discounted, or its amount can't be known. */
export function resolveSubscriptionNextRenewalQuote(
  subscription: Subscription | null | undefined,
  preferredCurrency?: string,
): NextRenewalQuote | null {
  if (subscription?.driver !== 'SUBSCRIPTION_DRIVER_PLATFORM_BILLING') return null
  if (isSubscriptionPausedAtPeriodEnd(subscription)) return null
  const all = subscription.active_discounts ?? []
  const isMarked = all.some((discount) => typeof discount.applies_to_next_renewal === 'boolean')
  const [discount, ...others] = isMarked ? all.filter((each) => each.applies_to_next_renewal === true) : all
  if (!discount) return null

  const price = planPriceOf(subscription, preferredCurrency)
  const { next_renewal_subtotal_minor: subtotal, next_renewal_amount_due_minor: due } = subscription
  if (subtotal !== undefined && due !== undefined) {
    const currency = subscription.next_renewal_currency || price?.currency || preferredCurrency
    return discountedQuote(Number(subtotal), Number(due), currency)
  }
  // Only the server knows how discounts stack, and what another plan will cost.
  if (!price || subscription.pending_change || others.length > 0) return null
  return discountedQuote(price.cents, Math.max(0, price.cents - deductionOf(discount, price)), price.currency)
}
