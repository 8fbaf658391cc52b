/** Where choosing a plan leads, given the team's subscriptions. */
import type { StorefrontCard, Subscription } from '@/composables/api/billing/billing-types'
import {
  isSubscriptionPausedAtPeriodEnd,
  pickPrimarySubscription,
} from '@/composables/api/billing/subscription-models'
import {
  blocksNewCheckout,
  canChangePlan,
  canCheckout,
  isFixedTermGrantSubscription,
  isPastDueCurrentCard,
  isPastDueManageableSubscription,
  pickManagedSubscription,
} from '@/composables/api/billing/subscription-rules'

export type PlanDialog = 'checkout' | 'change' | 'cancel' | 'setup' | 'past-due'
/** Undoing a scheduled change is the one step that has no dialog to confirm it. */
export type PlanStep = PlanDialog | 'undo-change'
export type PlanSituation = ReturnType<typeof situationOf>

export const isMarkedCurrent = (card: StorefrontCard) => card.state === 'STOREFRONT_CARD_STATE_CURRENT'
export const isScheduledTarget = (card: StorefrontCard) => !!card.scheduled_at && !isMarkedCurrent(card)
export const isSubscribable = (card: StorefrontCard) => card.cta_kind === 'STOREFRONT_CTA_KIND_SUBSCRIBE'

/** A team on a granted plan may also subscribe to that plan, or to one that it includes. */
export const canFixedTermCheckout = (card: StorefrontCard) => canCheckout({ ...card, state: undefined })

export function situationOf(subscriptions: readonly Subscription[]) {
  const primary = pickPrimarySubscription(subscriptions)
  const managed = pickManagedSubscription(subscriptions)
  const pastDue = isPastDueManageableSubscription(primary) ? primary : undefined
  const isCanChangePlan = !pastDue && canChangePlan(managed)
  return {
    primary,
    managed,
    pastDue,
    isCanChangePlan,
    planActionsBlocked: !pastDue && !isCanChangePlan && blocksNewCheckout(subscriptions),
    fixedTerm: !managed && isFixedTermGrantSubscription(primary) ? primary : undefined,
  }
}

function managedStep(card: StorefrontCard, managed: Subscription): PlanStep | undefined {
  const isPaused = isSubscriptionPausedAtPeriodEnd(managed)
  // A legacy subscription renews again once a payment method is saved.
  const renewal = isPaused && managed.driver === 'SUBSCRIPTION_DRIVER_STRIPE' ? 'setup' : 'cancel'
  if (isScheduledTarget(card) && card.is_default_plan && isPaused) return renewal
  if (isScheduledTarget(card) && managed.pending_change) return 'undo-change'
  if (isMarkedCurrent(card)) return isPaused ? renewal : undefined
  if (card.is_default_plan) return renewal
  return isSubscribable(card) && card.target_plan_id && card.period_iso8601 ? 'change' : undefined
}

export function stepFor(card: StorefrontCard, situation: PlanSituation): PlanStep | undefined {
  const { pastDue, managed } = situation
  if (pastDue && isPastDueCurrentCard(card, pastDue)) return 'past-due'
  if (pastDue && card.is_default_plan) return 'cancel'
  if (situation.isCanChangePlan) return managed?.subscription_id ? managedStep(card, managed) : undefined
  if (situation.planActionsBlocked) return undefined
  return canCheckout(card) || (situation.fixedTerm && canFixedTermCheckout(card)) ? 'checkout' : undefined
}

/** The dialog for a card that the address names. Unlike a click, an address never changes anything by itself. */
export function dialogFor(card: StorefrontCard, situation: PlanSituation): PlanDialog | undefined {
  const step = stepFor(card, situation)
  return step === 'undo-change' || (situation.isCanChangePlan && isScheduledTarget(card)) ? undefined : step
}
