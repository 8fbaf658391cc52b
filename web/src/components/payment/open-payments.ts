/**
 * The payments that may still go through: on their provider's page, from which the payer has come back early, or from a
 * form in our own dialog that was closed while it sent the card. Every return to the window asks about them, until they
 * are paid, refused or given up.
 */
import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { useEventListener } from '@vueuse/core'
import { defineStore } from 'pinia'
import { reactive } from 'vue'
import { useRouter } from 'vue-router'
import { schedulePostSettlementBillingRefresh } from '@/composables/api/billing/billing-cache'
import type { PaymentIntent } from '@/composables/api/billing/payment-types'
import { isPaymentIntentSettled, pollPaymentIntentSettled } from '@/composables/api/billing/settlement-polls'
import { renderI18nMessage } from '@/i18n/catalogs'
import { useTeamStore } from '@/store/team'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import { resolvePaymentDeclineMessage } from '@/utils/payment-decline'
import { BILLING_CHECKOUT_RETURN_PATH } from '@/utils/payment-return'
import { clearPurchaseReturn } from '@/utils/purchase-intent'
import { isRecord } from '@/utils/records'
import { useStoredJson } from '@/utils/stored-json'
import { doubtPayment, forgetPaymentKeys } from './idempotency-keys'

const PAGE_GIVEN_UP_AFTER_MS = 24 * 3600_000
/** A closed form sends nothing new, but its payer may still approve the payment at the bank. */
const FORM_GIVEN_UP_AFTER_MS = 15 * 60_000
/** How long a payment from a form is asked about at once. Its window may not get the focus again. */
const FORM_WAIT_MS = 60_000

interface OpenPayment {
  intentId: string
  teamId: string
  flow: string
  leftAt: number
  /** The payment was made in a form of our own dialog, not on the provider's page. */
  isInForm?: boolean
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
  /** The payments whose end a dialog or the page with the result reports. */
  const inHand = reactive(new Set<string>())

  /** Call it when the payment is known to be paid, refused or cancelled. */
  function forget(intentId: string) {
    inHand.delete(intentId)
    payments.value = payments.value.filter((each) => each.intentId !== intentId)
    forgetPaymentKeys(intentId)
  }

  /** Adds a payment. The caller reports how it ends, or calls `letGo`. */
  function keep(payment: Omit<OpenPayment, 'leftAt'>) {
    inHand.add(payment.intentId)
    const others = payments.value.filter(({ intentId }) => intentId !== payment.intentId)
    payments.value = [...others, { ...payment, leftAt: Date.now() }]
    doubtPayment(payment.intentId)
  }

  function letGo(intentId: string) {
    inHand.delete(intentId)
    return askAll()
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
    const { intentId, teamId, leftAt, isInForm } = payment
    const isOver = () => !isCurrent() || !isOpen(intentId) || inHand.has(intentId) || isResultShown(intentId)
    if (isOver()) return
    const timeoutMs = isInForm ? FORM_WAIT_MS : undefined
    const intent = await pollPaymentIntentSettled({ intentId, teamId, timeoutMs, isCancelled: isOver })
    if (isOver()) return
    if (!intent || !isPaymentIntentSettled(intent.status)) {
      const isProcessing = intent?.status === 'PAYMENT_INTENT_STATUS_PROCESSING'
      const lifeMs = isInForm && !isProcessing ? FORM_GIVEN_UP_AFTER_MS : PAGE_GIVEN_UP_AFTER_MS
      if (Date.now() - leftAt > lifeMs) return forget(intentId)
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

  const isOpen = (id: string) => payments.value.some(({ intentId }) => intentId === id)

  /** A payment for the team's plan that may still go through. */
  const findForPlan = (team: string) =>
    payments.value.find(
      ({ teamId, flow, intentId }) => teamId === team && flow !== 'topup' && !inHand.has(intentId),
    )

  return { keep, letGo, forget, isOpen, askAll, findForPlan }
})
