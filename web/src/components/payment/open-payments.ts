/**
 * The payments that their provider's page may still take. Somebody who has looked back early, and left the page with the
 * result, pays there later: so every return to the window asks about them, until they are paid, refused or a day old.
 */
import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { useEventListener } from '@vueuse/core'
import { defineStore } from 'pinia'
import { useRouter } from 'vue-router'
import { schedulePostSettlementBillingRefresh } from '@/composables/api/billing-cache'
import type { PaymentIntent } from '@/composables/api/payment-types'
import { isPaymentIntentSettled, pollPaymentIntentSettled } from '@/composables/api/settlement-polls'
import { renderI18nMessage } from '@/i18n/catalogs'
import { onPersonForgotten } from '@/lib/auth-session'
import { useTeamStore } from '@/store/team'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import { resolvePaymentDeclineMessage } from '@/utils/payment-decline'
import { BILLING_CHECKOUT_RETURN_PATH } from '@/utils/payment-return'
import { clearPurchaseReturn } from '@/utils/purchase-intent'
import { isRecord } from '@/utils/records'
import { useStoredJson } from '@/utils/stored-json'
import { forgetPaymentKeys } from './idempotency-keys'

const GIVEN_UP_AFTER_MS = 24 * 3600_000

interface OpenPayment {
  intentId: string
  teamId: string
  flow: string
  leftAt: number
  /** The money is on its way. */
  isProcessing?: boolean
}

const isOpenPayment = (value: unknown): value is OpenPayment =>
  isRecord(value) &&
  typeof value.intentId === 'string' &&
  typeof value.teamId === 'string' &&
  typeof value.flow === 'string' &&
  typeof value.leftAt === 'number'

export const useOpenPayments = defineStore('open-payments', () => {
  const queryCache = useQueryCache()
  const router = useRouter()
  const teams = useTeamStore()
  const rounds = createGeneration()
  const payments = useStoredJson('tavro.billing.open-payments', (stored) =>
    Array.isArray(stored) ? stored.filter(isOpenPayment) : [],
  )
  /** The first return to the window opens the page with the result, which needs no help. */
  const firstReturns = new Map<string, Promise<unknown>>()

  /** Call it when the payment is known to be paid, refused or cancelled. */
  function forget(intentId: string) {
    firstReturns.delete(intentId)
    payments.value = payments.value.filter((each) => each.intentId !== intentId)
    forgetPaymentKeys(intentId)
  }

  function keep(payment: Omit<OpenPayment, 'leftAt'>, firstReturn?: Promise<unknown>) {
    const others = payments.value.filter(({ intentId }) => intentId !== payment.intentId)
    payments.value = [...others, { ...payment, leftAt: Date.now() }]
    if (firstReturn) firstReturns.set(payment.intentId, firstReturn)
  }

  function isResultShown(intentId: string): boolean {
    const { path, query } = router.currentRoute.value
    return path === BILLING_CHECKOUT_RETURN_PATH && query.intent_id === intentId
  }

  function tell({ flow, teamId }: OpenPayment, { status, failure_code }: PaymentIntent) {
    const t = renderI18nMessage
    if (status === 'PAYMENT_INTENT_STATUS_FAILED') {
      const hasReason = flow !== 'topup' || failure_code?.trim()
      toast.error(
        hasReason ? resolvePaymentDeclineMessage(failure_code, t) : t('billing.topUp.return.failed'),
      )
    }
    if (status !== 'PAYMENT_INTENT_STATUS_SUCCEEDED') return
    if (flow === 'topup') return void toast.success(t('billing.topUp.return.credited'))
    clearPurchaseReturn()
    const team = teams.teams.find(({ team_id }) => team_id === teamId)
    const workspace = team?.name || team?.slug || teamId
    toast.success(
      flow === 'past-due'
        ? t('billing.pastDue.paidToast')
        : t('billing.checkoutReturn.confirmed', { workspace }),
    )
  }

  async function ask(payment: OpenPayment, isCurrent: IsCurrent) {
    const { intentId, teamId, leftAt } = payment
    if (Date.now() - leftAt > GIVEN_UP_AFTER_MS) return forget(intentId)
    await firstReturns.get(intentId)
    const isOver = () => !isCurrent() || isResultShown(intentId)
    if (isOver()) return
    const intent = await pollPaymentIntentSettled({ intentId, teamId, isCancelled: isOver })
    if (!intent || isOver()) return
    if (!isPaymentIntentSettled(intent.status)) {
      const isProcessing = intent.status === 'PAYMENT_INTENT_STATUS_PROCESSING'
      payments.value = payments.value.map((each) =>
        each.intentId === intentId ? { ...each, isProcessing } : each,
      )
      return
    }
    forget(intentId)
    schedulePostSettlementBillingRefresh(queryCache, teamId)
    tell(payment, intent)
  }

  async function askAll() {
    const isCurrent = rounds.supersede()
    await Promise.all(payments.value.map((payment) => ask(payment, isCurrent)))
  }
  useEventListener(window, 'focus', askAll)
  onPersonForgotten(() => (payments.value = []))

  /** A payment for the team's plan that may still go through. */
  const findForPlan = (team: string) =>
    payments.value.find(({ teamId, flow }) => teamId === team && flow !== 'topup')

  return { keep, forget, askAll, findForPlan }
})
