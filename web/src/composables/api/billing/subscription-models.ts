/** Reads a team's plan, price and budget from its subscriptions and usage. */
import type { IncludedBudget, PriceRow, Subscription, Wallet } from './billing-types'

type MaybeSubscription = Subscription | null | undefined

export interface PlanPrice {
  cents: number
  currency: string
  interval?: string
}

const ENDED_ITEM_STATUSES = new Set([
  'SUBSCRIPTION_ITEM_STATUS_CANCELLED',
  'SUBSCRIPTION_ITEM_STATUS_EXPIRED',
])

/** The subscription that is shown as the team's plan. */
export const pickPrimarySubscription = (subscriptions: readonly Subscription[] | null | undefined) =>
  subscriptions?.find(({ effective_base }) => effective_base === true) ??
  subscriptions?.find(({ status }) => status === 'SUBSCRIPTION_STATUS_ACTIVE') ??
  subscriptions?.[0]

/** The item of the current plan. After a change of plan the former item stays in the list, ended. */
export const currentSubscriptionItem = (subscription: MaybeSubscription) =>
  subscription?.items?.find(({ status }) => status === 'SUBSCRIPTION_ITEM_STATUS_ACTIVE') ??
  subscription?.items?.find(({ status = '' }) => !ENDED_ITEM_STATUSES.has(status))

export function planNameOf(subscription: MaybeSubscription): string {
  const plan = currentSubscriptionItem(subscription)?.plan
  return plan?.name || plan?.code || ''
}

const readMicros = (text: unknown) => (typeof text === 'string' && /^\d+$/.test(text) ? BigInt(text) : null)

/** In micros; null for a budget that is missing or can't be read. */
export function includedBudgetRemaining(budget: IncludedBudget | null | undefined) {
  const limit = readMicros(budget?.limit_micros)
  const used = readMicros(budget?.used_micros)
  if (budget?.has_budget !== true || !limit || used === null) return null
  return { remaining: used >= limit ? 0n : limit - used, limit }
}

export function includedBudgetRemainingPercent(budget: IncludedBudget | null | undefined): number | null {
  const left = includedBudgetRemaining(budget)
  return left && Number((left.remaining * 100n + left.limit / 2n) / left.limit)
}

export const planDescriptionOf = (subscription: MaybeSubscription) =>
  currentSubscriptionItem(subscription)?.plan?.description ?? ''

export const pickVersionPrice = (
  prices: readonly PriceRow[] | null | undefined,
  preferredCurrency?: string,
) =>
  prices?.find(({ currency_code }) => preferredCurrency && currency_code === preferredCurrency) ?? prices?.[0]

/** The price that the team is billed, which may be older than the plan's; for a grant, the plan's list price. */
export function planPriceOf(subscription: MaybeSubscription, preferredCurrency?: string): PlanPrice | null {
  const item = currentSubscriptionItem(subscription)
  const row = item?.price?.currency_code
    ? item.price
    : pickVersionPrice(item?.plan?.current_version?.prices, preferredCurrency)
  if (!row?.currency_code) return null
  return {
    cents: Number.parseInt(row.list_price_cents ?? '0', 10) || 0,
    currency: row.currency_code,
    interval: row.billing_interval_iso8601 || undefined,
  }
}

export const walletFigures = (wallet: Wallet | null | undefined) => ({
  display: wallet?.display_balance_minor_units,
  debt: Number(wallet?.debt_outstanding_minor_units ?? 0),
  reserved: Number(wallet?.reserved_minor_units ?? 0),
  promotional: Number(wallet?.promotional_balance_minor_units ?? 0),
  promotionalExpiresAt: wallet?.promotional_next_expiry_at || undefined,
  promotionalExpiring: wallet?.promotional_next_expiry_minor_units,
})

export const isRecurringSubscriptionDriver = (driver: string | undefined) =>
  driver === 'SUBSCRIPTION_DRIVER_PLATFORM_BILLING' || driver === 'SUBSCRIPTION_DRIVER_STRIPE'

export const isDefaultPlanSubscription = (subscription: MaybeSubscription) =>
  /^(SUBSCRIPTION_ORIGIN_)?DEFAULT_PLAN$/i.test(subscription?.origin?.trim() ?? '')

/** Whether the subscription ends with the current period instead of renewing. */
export const isSubscriptionPausedAtPeriodEnd = (subscription: MaybeSubscription) =>
  isRecurringSubscriptionDriver(subscription?.driver) &&
  !isDefaultPlanSubscription(subscription) &&
  (!!subscription?.cancel_at_period_end || subscription?.renewal_mode === 'RENEWAL_MODE_EXPIRE_AT_PERIOD_END')
