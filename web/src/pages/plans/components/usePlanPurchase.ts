/** What subscribing and changing plan share: the way back from a hosted page, and the figures for the celebration. */
import { useQueryCache } from '@pinia/colada'
import { isHostedRedirectDescriptor } from '@/components/payment/checkout-handoff'
import type { Attempt, Payment } from '@/components/payment/usePayment'
import { invalidateTeamBillingCache } from '@/composables/api/billing/billing-cache'
import type { PlanQuota, StorefrontCard } from '@/composables/api/billing/billing-types'
import { fetchUpgradeCelebrationSnapshot, readOrNull } from '@/composables/api/billing/settlement-polls'
import { isSettledPlatformSubscription } from '@/composables/api/billing/subscription-rules'
import { fetchPlanQuota } from '@/composables/api/useBilling'
import { rememberPurchaseReturn } from '@/utils/purchase-intent'

/**
 * Either quota can be null when it could not be read, so whoever shows the celebration must cope
 * without figures.
 */
export interface PlanPurchased {
  teamId: string
  planName: string
  before: PlanQuota | null
  after: PlanQuota | null
}

export function usePlanPurchase(options: {
  payment: Payment
  card: () => StorefrontCard | null | undefined
  onPurchased: (purchase: PlanPurchased) => void
}) {
  const { payment, card } = options
  const queryCache = useQueryCache()
  // Keyed by attempt, so the figures of an abandoned purchase can't turn up in the next one and
  // are released together with their attempt.
  const quotasBefore = new WeakMap<Attempt, PlanQuota | null>()

  // Has to complete before the plan changes; a later read would already return the new plan's
  // figures.
  async function readQuotaBefore(attempt: Attempt) {
    quotasBefore.set(attempt, await readOrNull((signal) => fetchPlanQuota(attempt.teamId, signal)))
  }

  // Wraps the payment's own step: the purchase has to be stored before the handover, because a
  // hosted page may take the browser away from this one.
  const beginStep: Payment['beginStep'] = (answer, attempt) => {
    if (isHostedRedirectDescriptor(answer.checkout)) {
      const { code = '', target_plan_id: planId, name: planName } = card() ?? {}
      try {
        rememberPurchaseReturn(attempt.teamId, code, { planId, planName })
      } catch (error) {
        // The return page can confirm the payment without the remembered purchase.
        console.warn('[billing] the purchase could not be remembered', error)
      }
    }
    payment.beginStep(answer, attempt)
  }

  async function finish(attempt: Attempt) {
    const { teamId } = attempt
    payment.confirming.value = true
    // Comes before the check for a current attempt because the purchase has changed the team's
    // billing even if nobody is waiting for this attempt any more.
    invalidateTeamBillingCache(queryCache, teamId)
    const { planName, quota } = await fetchUpgradeCelebrationSnapshot(teamId, card()?.name)
    // The snapshot takes time, and the user may have moved on meanwhile. Without this check, a
    // stale attempt would close the payment of a newer one and celebrate over it.
    if (!attempt.isCurrent()) return
    payment.close()
    options.onPurchased({ teamId, planName, before: quotasBefore.get(attempt) ?? null, after: quota })
  }

  /** Finishes once the subscriptions show the card's plan. */
  async function confirm(paid: { attempt: Attempt; intentId?: string }, subscriptionId?: string) {
    // Read once, before the wait, so choosing another card meanwhile doesn't change which plan and
    // interval count as settled.
    const target = {
      subscriptionId,
      expectedPlanId: card()?.target_plan_id,
      expectedBillingInterval: card()?.period_iso8601,
    }
    const isSettled = await payment.confirmOnSubscriptions(paid, (list) =>
      isSettledPlatformSubscription(list, target),
    )
    if (isSettled) await finish(paid.attempt)
  }

  return { readQuotaBefore, beginStep, finish, confirm }
}
