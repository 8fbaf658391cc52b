/** Asks the server what became of a payment that has come back. The address alone never counts as proof. */
import { useQueryCache } from '@pinia/colada'
import { promiseTimeout, useEventListener } from '@vueuse/core'
import { onScopeDispose, type Ref, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import {
  invalidateTeamBillingCache,
  schedulePostSettlementBillingRefresh,
} from '@/composables/api/billing/billing-cache'
import { usePayments } from '@/components/payment/payments'
import type { Subscription, WalletTransactionsPage } from '@/composables/api/billing/billing-types'
import {
  fetchUpgradeCelebrationSnapshot,
  isPaymentIntentSettled,
  pollPlatformSubscriptionSettled,
  readBefore,
  readOrNull,
  type UpgradeCelebrationSnapshot,
} from '@/composables/api/billing/settlement-polls'
import {
  isSettledPastDueSubscription,
  isSettledPlatformSubscription,
} from '@/composables/api/billing/subscription-rules'
import { fetchSubscriptions } from '@/composables/api/useBilling'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { useDesktopShell } from '@/lib/desktop-shell'
import { forTeam, platformJsonOrNull } from '@/lib/platform-api'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import { clearPurchaseContext, readPurchaseReturn } from '@/utils/purchase-intent'
import { firstText } from '@/utils/records'
import type { CheckoutReturn } from './return-query'

/**
 * An error is set only when asking threw. A failed outcome without one comes from the payment
 * itself or from a missing team, and startIntentPolling treats the two differently.
 */
export interface Outcome {
  state: 'pending' | 'confirmed' | 'failed' | 'still-processing' | 'action-incomplete'
  message?: string
  error?: unknown
  failedIntentId?: string
}

type Run = CheckoutReturn & { isCurrent: IsCurrent }

const TOPUP_POLL_INTERVAL_MS = 2000
const TOPUP_POLL_TIMEOUT_MS = 30_000
const QUICK_INTERVAL_MS = 500
const LEDGER_READS = 3

/** Waits for the payment's ledger entry, which comes a moment later: the payer is about to look for it. */
export async function waitForWalletTopupLedgerEntry(
  invoiceId: string,
  teamId: string,
  isCancelled: () => boolean,
) {
  // Three reads with 500 ms after the first and the second add at most about one second of
  // waiting; there is no pause after the last.
  for (let read = 1; read <= LEDGER_READS && !isCancelled(); read++) {
    const page = await readOrNull(async (signal) => {
      const path = '/finance/wallet/transactions?limit=5&offset=0'
      return (await platformJsonOrNull<WalletTransactionsPage>(path, { ...forTeam(teamId), signal })) ?? {}
    })
    // A null page ends the wait early, while an empty answer was turned into {} above and leads to
    // another read. The caller is not told which way it ended, since the payment is confirmed
    // regardless.
    if (!page || page.transactions?.some(({ reference_id }) => reference_id === invoiceId)) return
    if (read < LEDGER_READS) await promiseTimeout(QUICK_INTERVAL_MS)
  }
}

/** Whether the payer has left the provider's page without paying. Another copy of it may have been paid meanwhile. */
function hasLeft({ hasPositiveHint, hasNegativeHint }: CheckoutReturn, status: string | undefined): boolean {
  // A payment in processing has been submitted, so even a negative hint in the address does not
  // count as leaving.
  if (status === 'PAYMENT_INTENT_STATUS_PROCESSING') return false
  return hasNegativeHint || (status === 'PAYMENT_INTENT_STATUS_REQUIRES_ACTION' && !hasPositiveHint)
}

function readExpectedReturnPlan(teamId: string) {
  const purchase = readPurchaseReturn()
  // A purchase remembered for another team is ignored, or its plan would be expected among this
  // team's subscriptions.
  return purchase?.teamId === teamId ? purchase : undefined
}

function hasSettled(run: Run, subscriptions: Subscription[]): boolean {
  // A past-due return is matched by its invoice, any other by the plan remembered from the
  // purchase.
  if (run.isPastDue) return isSettledPastDueSubscription(subscriptions, run.subscriptionInvoiceId)
  const plan = readExpectedReturnPlan(run.teamId)
  return isSettledPlatformSubscription(subscriptions, {
    expectedPlanId: plan?.planId,
    expectedPlanName: plan?.planName,
  })
}

export function useCheckoutReturnPolling(
  current: Readonly<Ref<CheckoutReturn>>,
  resolveReturnTeamContext: () => string,
) {
  const { t } = useI18n()
  const queryCache = useQueryCache()
  const payments = usePayments()
  const runs = createGeneration()

  const outcome = shallowRef<Outcome>({ state: 'pending' })
  const activeTeamId = ref('')
  const upgraded = shallowRef<UpgradeCelebrationSnapshot>()
  const upgradedOpen = ref(false)

  const refresh = ({ teamId }: Run) => schedulePostSettlementBillingRefresh(queryCache, teamId)

  const actionIncomplete = (): Outcome => ({
    state: 'action-incomplete',
    message: t('billing.checkoutReturn.actionIncomplete'),
  })

  async function celebrateSubscriptionReturn({ teamId, isCurrent }: Run) {
    // Read before the context is cleared, since the snapshot needs the plan's name.
    const purchase = readExpectedReturnPlan(teamId)
    clearPurchaseContext()
    const snapshot = await fetchUpgradeCelebrationSnapshot(teamId, purchase?.planName)
    // The page may have moved on to another return during the fetch, and must not open the
    // celebration for the former one.
    if (!isCurrent()) return
    upgraded.value = snapshot
    upgradedOpen.value = true
  }

  /** A plan is bought once the subscriptions show it. */
  async function waitForPlan(run: Run, intervalMs: number, timeoutMs?: number): Promise<Outcome> {
    const isActive = await pollPlatformSubscriptionSettled({
      teamId: run.teamId,
      // Each check reads the remembered plan afresh, so the purchase context must not be cleared
      // before this poll ends.
      predicate: (subscriptions) => hasSettled(run, subscriptions),
      intervalMs,
      timeoutMs,
      isCancelled: () => !run.isCurrent(),
    })
    // Done even when the wait ran out, so the page still picks up a plan that shows a little
    // later.
    refresh(run)
    if (!isActive) return { state: 'still-processing', message: payments.sentence(run, 'open') }
    // Not awaited, so the confirmation does not wait for the snapshot. A past-due payment renews a
    // plan already held and gets no celebration.
    if (run.isSubscription) void celebrateSubscriptionReturn(run)
    return { state: 'confirmed', message: payments.sentence(run, 'paid') }
  }

  // Follows one payment intent and translates the way it ended into an outcome. A paid top-up then
  // waits for its ledger entry, a paid plan for the subscriptions.
  async function followPayment(run: Run): Promise<Outcome | undefined> {
    const seen = await payments.follow(run, run.intentId, run.isCurrent, {
      timeoutMs: TOPUP_POLL_TIMEOUT_MS,
      initialIntervalMs: TOPUP_POLL_INTERVAL_MS,
      maxIntervalMs: TOPUP_POLL_INTERVAL_MS,
      // A refusal is no reason to offer the purchase again: the payment may be under way.
      isOver: ({ intent, error }) =>
        !error && (isPaymentIntentSettled(intent?.status) || hasLeft(run, intent?.status)),
    })
    // Without a result the shown outcome stays as it is.
    if (!seen) return undefined
    const { end, sentence: message, intent, error } = seen
    // findOutcome catches this and keeps the error in the outcome, which sets it apart from a
    // payment that was declined.
    if (error) throw error
    if (end === 'cancelled') return { state: 'failed', message }
    if (end === 'failed')
      return { state: 'failed', message, failedIntentId: firstText(intent?.intent_id, run.intentId) }
    // The payment is still open for one of two reasons: the payer left the provider's page, or the
    // 30 seconds ran out.
    if (end === 'open')
      return hasLeft(run, intent?.status) ? actionIncomplete() : { state: 'still-processing', message }
    // A paid intent does not yet show in the subscriptions, so they are polled too, at the quicker
    // pace of 500 ms.
    if (run.flow !== 'topup') return waitForPlan(run, QUICK_INTERVAL_MS)
    const invoiceId = firstText(intent?.invoice_id, run.invoiceId)
    if (invoiceId) {
      await waitForWalletTopupLedgerEntry(invoiceId, run.teamId, () => !run.isCurrent())
      refresh(run)
    }
    return { state: 'confirmed', message }
  }

  /** For a return that names no payment. */
  async function followSubscriptions(run: Run): Promise<Outcome> {
    // The active plan may be the former one, so it proves nothing here.
    if (run.isSubscription && run.hasNegativeHint) return actionIncomplete()
    // With a negative hint only a past-due return gets this far. It is given 2 seconds instead of
    // 30, in case the invoice was paid after all.
    const timeoutMs = run.hasNegativeHint ? TOPUP_POLL_INTERVAL_MS : TOPUP_POLL_TIMEOUT_MS
    const outcome = await waitForPlan(run, TOPUP_POLL_INTERVAL_MS, timeoutMs)
    if (outcome.state === 'confirmed') return outcome
    // So far, a failed read only meant that nothing was known yet. Another one says why.
    await readBefore(Date.now(), (signal) => fetchSubscriptions(run.teamId, { signal }))
    return run.hasNegativeHint ? actionIncomplete() : outcome
  }

  async function findOutcome(run: Run): Promise<Outcome | undefined> {
    try {
      // The await keeps a rejection inside this try; returning the bare promise would let it
      // escape the catch.
      return await (run.intentId ? followPayment(run) : followSubscriptions(run))
    } catch (error) {
      const fallback = t(
        run.intentId ? 'billing.topUp.return.failedTitle' : 'billing.checkoutReturn.confirmFailed',
      )
      return { state: 'failed', error, message: resolveApiErrorMessage(error, fallback) }
    }
  }

  async function startIntentPolling() {
    // Every start outdates the run before it, whose late result then fails the isCurrent check
    // below.
    const isCurrent = runs.supersede()
    const teamId = resolveReturnTeamContext()
    activeTeamId.value = teamId
    upgradedOpen.value = false
    outcome.value = teamId
      ? { state: 'pending' }
      : { state: 'failed', message: t('billing.topUp.return.noWorkspace') }
    // With a team but no payment to ask about, as after a payment method setup, the outcome stays
    // pending here.
    if (!teamId || !current.value.isIntentReturn) return
    const stopTelling = payments.tellMyself()
    // The copy fixes what the address said for the whole run, and the resolved team replaces the
    // one from the query.
    const found = await findOutcome({ ...current.value, teamId, isCurrent })
    if (found && isCurrent()) {
      outcome.value = found
      // Ended only on a definite result. After an error the payment may still be under way, so it
      // is left open.
      if (found.state === 'confirmed' || (found.state === 'failed' && !found.error))
        payments.end(current.value.intentId)
    }
    stopTelling()
  }

  async function retryPollTopup() {
    // A pending outcome is left alone, so a repeated click does not restart a run that is still
    // asking.
    if (outcome.value.state !== 'pending') await startIntentPolling()
  }

  useEventListener(document, 'visibilitychange', async () => {
    if (document.visibilityState !== 'visible') return
    // Coming back to the tab asks again only if the payment was still processing; a confirmed one
    // just has its billing data refreshed.
    if (outcome.value.state === 'still-processing') await retryPollTopup()
    else if (outcome.value.state === 'confirmed') invalidateTeamBillingCache(queryCache, activeTeamId.value)
  })
  // On the desktop the provider's page stays open beside the window, and may be finished after a first look here.
  if (useDesktopShell()) {
    useEventListener(window, 'focus', async () => {
      // Unlike the visibility listener, this also retries an incomplete action, which the payer
      // may have completed in the other window.
      if (['action-incomplete', 'still-processing'].includes(outcome.value.state)) await retryPollTopup()
    })
  }
  // Outdates the last run when the page goes away, so its polls stop and its result is dropped.
  onScopeDispose(runs.advance)

  return {
    outcome,
    activeTeamId,
    upgraded,
    upgradedOpen,
    resetRouteSession: startIntentPolling,
    retryPollTopup,
  }
}
