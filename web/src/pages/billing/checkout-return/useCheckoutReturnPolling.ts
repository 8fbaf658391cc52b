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
import type { PaymentIntent } from '@/composables/api/billing/payment-types'
import {
  fetchUpgradeCelebrationSnapshot,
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
import { getPaymentIntent } from '@/composables/api/useWalletTopup'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { useDesktopShell } from '@/lib/desktop-shell'
import { forTeam, platformJsonOrNull } from '@/lib/platform-api'
import { useTeamStore } from '@/store/team'
import { createGeneration } from '@/utils/generation'
import { resolvePaymentDeclineMessage } from '@/utils/payment-decline'
import { clearPurchaseContext, readPurchaseReturn } from '@/utils/purchase-intent'
import { firstText } from '@/utils/records'
import type { CheckoutReturn } from './return-query'

export interface Outcome {
  state: 'pending' | 'confirmed' | 'failed' | 'still-processing' | 'action-incomplete'
  message?: string
  error?: unknown
  failedIntentId?: string
}

type Run = { back: CheckoutReturn; teamId: string; deadline: number; isCancelled: () => boolean }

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
  for (let read = 1; read <= LEDGER_READS && !isCancelled(); read++) {
    const page = await readOrNull(async (signal) => {
      const path = '/finance/wallet/transactions?limit=5&offset=0'
      return (await platformJsonOrNull<WalletTransactionsPage>(path, { ...forTeam(teamId), signal })) ?? {}
    })
    if (!page || page.transactions?.some(({ reference_id }) => reference_id === invoiceId)) return
    if (read < LEDGER_READS) await promiseTimeout(QUICK_INTERVAL_MS)
  }
}

function readExpectedReturnPlan(teamId: string) {
  const purchase = readPurchaseReturn()
  return purchase?.teamId === teamId ? purchase : undefined
}

function hasSettled({ back, teamId }: Run, subscriptions: Subscription[]): boolean {
  if (back.isPastDue) return isSettledPastDueSubscription(subscriptions, back.subscriptionInvoiceId)
  const plan = readExpectedReturnPlan(teamId)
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
  const teamStore = useTeamStore()
  const payments = usePayments()
  const runs = createGeneration()

  const outcome = shallowRef<Outcome>({ state: 'pending' })
  const activeTeamId = ref('')
  const upgraded = shallowRef<UpgradeCelebrationSnapshot>()
  const upgradedOpen = ref(false)

  const refresh = ({ teamId }: Run) => schedulePostSettlementBillingRefresh(queryCache, teamId)

  const stillProcessing = ({ back }: Run): Outcome => ({
    state: 'still-processing',
    message: t(
      back.isSubscription || back.isPastDue
        ? 'billing.checkoutReturn.stillProcessing'
        : 'billing.topUp.return.stillProcessing',
    ),
  })

  const cancelledText = ({ isSubscription }: CheckoutReturn) =>
    t(isSubscription ? 'billing.checkoutReturn.cancelled' : 'billing.topUp.return.cancelled')

  const actionIncomplete = (): Outcome => ({
    state: 'action-incomplete',
    message: t('billing.checkoutReturn.actionIncomplete'),
  })

  async function celebrateSubscriptionReturn({ teamId, isCancelled }: Run) {
    const purchase = readExpectedReturnPlan(teamId)
    clearPurchaseContext()
    const snapshot = await fetchUpgradeCelebrationSnapshot(teamId, purchase?.planName)
    if (isCancelled()) return
    upgraded.value = snapshot
    upgradedOpen.value = true
  }

  function planConfirmed(run: Run): Outcome {
    refresh(run)
    if (run.back.isPastDue) return { state: 'confirmed', message: t('billing.pastDue.paidToast') }
    void celebrateSubscriptionReturn(run)
    const team = teamStore.teams.find(({ team_id }) => team_id === run.teamId)
    const workspace = team?.name || team?.slug || run.teamId
    return { state: 'confirmed', message: t('billing.checkoutReturn.confirmed', { workspace }) }
  }

  async function followSuccess(run: Run, intent: PaymentIntent): Promise<Outcome> {
    const { back, teamId, isCancelled } = run
    if (back.isSubscription || back.isPastDue) {
      const predicate = (subscriptions: Subscription[]) => hasSettled(run, subscriptions)
      const isSettled = await pollPlatformSubscriptionSettled({
        teamId,
        predicate,
        intervalMs: QUICK_INTERVAL_MS,
        isCancelled,
      })
      if (isSettled) return planConfirmed(run)
      refresh(run)
      return stillProcessing(run)
    }
    refresh(run)
    const invoiceId = firstText(intent.invoice_id, back.invoiceId)
    if (invoiceId) {
      await waitForWalletTopupLedgerEntry(invoiceId, teamId, isCancelled)
      refresh(run)
    }
    return { state: 'confirmed', message: t('billing.topUp.return.credited') }
  }

  /** Checks the top-up once. Resolves to undefined while the outcome is open. */
  async function pollTopup(run: Run): Promise<Outcome | undefined> {
    const { back, teamId } = run
    const intent = await readBefore(run.deadline, (signal) => getPaymentIntent(back.intentId, teamId, signal))
    if (run.isCancelled()) return undefined
    if (intent.status === 'PAYMENT_INTENT_STATUS_SUCCEEDED') return followSuccess(run, intent)
    if (intent.status === 'PAYMENT_INTENT_STATUS_CANCELLED') {
      return { state: 'failed', message: cancelledText(back) }
    }
    if (intent.status === 'PAYMENT_INTENT_STATUS_FAILED') {
      const isDecline = back.isSubscription || intent.failure_code?.trim()
      const message = isDecline
        ? resolvePaymentDeclineMessage(intent.failure_code, t)
        : t('billing.topUp.return.failed')
      return { state: 'failed', message, failedIntentId: firstText(intent.intent_id, back.intentId) }
    }
    // The payer may have left another copy of the provider's page.
    if (intent.status === 'PAYMENT_INTENT_STATUS_PROCESSING') return undefined
    const waitsForPayer = intent.status === 'PAYMENT_INTENT_STATUS_REQUIRES_ACTION' && !back.hasPositiveHint
    return waitsForPayer || back.hasNegativeHint ? actionIncomplete() : undefined
  }

  async function pollSubscriptionByInvoice(run: Run): Promise<Outcome | undefined> {
    const { isSubscription, hasNegativeHint } = run.back
    // The active plan may be the former one, so it proves nothing here.
    if (isSubscription && hasNegativeHint) return actionIncomplete()
    const subscriptions = await readBefore(run.deadline, (signal) =>
      fetchSubscriptions(run.teamId, { signal }),
    )
    if (run.isCancelled()) return undefined
    if (hasSettled(run, subscriptions)) return planConfirmed(run)
    return hasNegativeHint ? actionIncomplete() : undefined
  }

  async function poll(run: Run): Promise<Outcome | undefined> {
    const { intentId } = run.back
    while (!run.isCancelled()) {
      try {
        const found = await (intentId ? pollTopup(run) : pollSubscriptionByInvoice(run))
        if (found) return found
        if (Date.now() >= run.deadline) return stillProcessing(run)
      } catch (error) {
        const fallback = t(
          intentId ? 'billing.topUp.return.failedTitle' : 'billing.checkoutReturn.confirmFailed',
        )
        if (Date.now() >= run.deadline)
          return { state: 'failed', error, message: resolveApiErrorMessage(error, fallback) }
      }
      await promiseTimeout(TOPUP_POLL_INTERVAL_MS)
    }
    return undefined
  }

  async function startIntentPolling() {
    const isCurrent = runs.supersede()
    const teamId = resolveReturnTeamContext()
    activeTeamId.value = teamId
    upgradedOpen.value = false
    outcome.value = teamId
      ? { state: 'pending' }
      : { state: 'failed', message: t('billing.topUp.return.noWorkspace') }
    if (!teamId || !current.value.isIntentReturn) return
    const deadline = Date.now() + TOPUP_POLL_TIMEOUT_MS
    const stopTelling = payments.tellMyself()
    const found = await poll({ back: current.value, teamId, deadline, isCancelled: () => !isCurrent() })
    if (found && isCurrent()) {
      outcome.value = found
      if (found.state === 'confirmed' || (found.state === 'failed' && !found.error))
        payments.end(current.value.intentId)
    }
    stopTelling()
  }

  async function retryPollTopup() {
    if (outcome.value.state !== 'pending') await startIntentPolling()
  }

  useEventListener(document, 'visibilitychange', async () => {
    if (document.visibilityState !== 'visible') return
    if (outcome.value.state === 'still-processing') await retryPollTopup()
    else if (outcome.value.state === 'confirmed') invalidateTeamBillingCache(queryCache, activeTeamId.value)
  })
  // On the desktop the provider's page stays open beside the window, and may be finished after a first look here.
  if (useDesktopShell()) {
    useEventListener(window, 'focus', async () => {
      if (['action-incomplete', 'still-processing'].includes(outcome.value.state)) await retryPollTopup()
    })
  }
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
