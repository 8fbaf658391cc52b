/** What the subscriptions and the usage of a team say about its plan. */
import type { IncludedBudget, Subscription } from './billing-types'

const ENDED_ITEM_STATUSES = new Set([
  'SUBSCRIPTION_ITEM_STATUS_CANCELLED',
  'SUBSCRIPTION_ITEM_STATUS_EXPIRED',
])

/** The subscription that is shown as the team's plan. */
export const pickPrimarySubscription = (subscriptions: readonly Subscription[] | null | undefined) =>
  subscriptions?.find(({ effective_base }) => effective_base === true) ??
  subscriptions?.find(({ status }) => status === 'SUBSCRIPTION_STATUS_ACTIVE') ??
  subscriptions?.[0]

/** After a change of plan the former item stays in the list, ended. */
export const currentSubscriptionItem = (subscription: Subscription | null | undefined) =>
  subscription?.items?.find(({ status }) => status === 'SUBSCRIPTION_ITEM_STATUS_ACTIVE') ??
  subscription?.items?.find(({ status = '' }) => !ENDED_ITEM_STATUSES.has(status))

export function planNameOf(subscription: Subscription | null | undefined): string {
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
