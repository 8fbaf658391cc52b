/**
 * The core of every paying dialog. It sends one order at a time, for the team that was current at the click, under a key
 * that makes another try harmless; it holds the step that the server asks for, and drops what arrives too late.
 */
import { useQueryCache } from '@pinia/colada'
import {
  computed,
  type MaybeRefOrGetter,
  onDeactivated,
  onScopeDispose,
  type Ref,
  ref,
  shallowRef,
  toValue,
  watch,
} from 'vue'
import { useI18n } from 'vue-i18n'
import { schedulePostSettlementBillingRefresh } from '@/composables/api/billing/billing-cache'
import type { Subscription } from '@/composables/api/billing/billing-types'
import type {
  CheckoutDescriptor,
  CheckoutResult,
  PaymentChoice,
} from '@/composables/api/billing/payment-types'
import {
  isPaymentIntentSettled,
  pollPlatformSubscriptionSettled,
  readOrNull,
} from '@/composables/api/billing/settlement-polls'
import { usePaymentMethods } from '@/composables/api/usePaymentMethods'
import { getPaymentIntent, usePaymentOptions } from '@/composables/api/useWalletTopup'
import { getCurrentTeamId } from '@/lib/api-client'
import { repeatIfUnanswered } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import { buildBillingCheckoutReturnPath } from '@/utils/payment-return'
import { firstText } from '@/utils/records'
import { isHostedRedirectDescriptor } from './checkout-handoff'
import { joinCall, keepKey, markUncharged, sendOnce } from './idempotency-keys'
import { useOpenPayments } from './open-payments'
import type { CheckoutMountResult, PaySelection } from './pay-sheet-types'
import { useUnknownOutcome } from './useUnknownOutcome'

export type Payment = ReturnType<typeof usePayment>

/** One go at paying. It is out of date once the dialog has closed, or shows another team or purchase. */
export interface Attempt {
  teamId: string
  isCurrent: IsCurrent
}

/** What the payer has to complete with the provider. */
export interface PaymentStep {
  checkout: CheckoutDescriptor
  status: string
  intentId: string
  invoiceId: string
  mandateId: string
  attempt: Attempt
}

/** What was paid, by a completed step or without one. */
export type Paid = Pick<PaymentStep, 'attempt'> & Partial<PaymentStep>

interface PaymentOptions {
  open: Ref<boolean>
  flow: 'topup' | 'subscription' | 'past-due'
  /** What is paid for. When it changes, the dialog starts anew. */
  subject?: () => unknown[]
  amountMinor?: MaybeRefOrGetter<number>
  needsMethod?: MaybeRefOrGetter<boolean>
  /** Finds out what became of a step that the payer has completed. */
  confirm: (step: PaymentStep) => Promise<void>
  onReset?: () => void
}

interface PayRequest {
  selection: PaySelection | null
  /** Identifies the order, together with team and method: the same again is another try, not another payment. */
  order: object
  /** Reads that belong before the call. Nothing is sent when the attempt is out of date afterwards. */
  prepare?: (attempt: Attempt) => Promise<void>
  call: (choice: PaymentChoice & { teamId: string }) => Promise<CheckoutResult>
  onAnswer: (answer: CheckoutResult, attempt: Attempt) => Promise<void> | void
  /** True when the dialog has dealt with the failure; otherwise it is shown in the sheet. */
  onFailure?: (error: unknown) => boolean
}

export const asksForStep = (
  answer: CheckoutResult,
): answer is CheckoutResult & { checkout: CheckoutDescriptor } =>
  !!answer.checkout && /^REQUIRES_(PAYMENT|ACTION|SETUP)$/.test(answer.status ?? '')

export const choiceOf = (selection: PaySelection | null) => ({
  paymentInstrumentId:
    selection?.kind === 'instrument' ? selection.instrument.payment_instrument_id : undefined,
  providerCode: selection?.kind === 'provider' ? selection.provider.provider_code : undefined,
})

export function usePayment(options: PaymentOptions) {
  const { open, flow } = options
  const { t } = useI18n()
  const queryCache = useQueryCache()
  const reportUnknownOutcome = useUnknownOutcome(() => flow === 'topup')
  const openPayments = useOpenPayments()
  const generation = createGeneration()

  const offersMethods = () => open.value && (toValue(options.needsMethod) ?? true)
  const methods = usePaymentMethods(offersMethods)
  const channels = usePaymentOptions(options.amountMinor ?? 0, offersMethods)

  const submitting = ref(false)
  const confirming = ref(false)
  const step = shallowRef<PaymentStep>()
  const failure = shallowRef<{ text: string; raw?: unknown }>()
  const selection = shallowRef<PaySelection | null>(null)
  /** The team of a payment that has failed: its billing data may have changed all the same. */
  let failedTeamId = ''
  let lastSent = { order: {}, key: '' }
  /** A payment that may have been made here, until this dialog has reported how it ended. */
  let followedIntentId = ''
  /** Whether a card that the form of the shown step has sent, now or in an earlier try, may still be charged. */
  let doubt = { isOpen: false, wasOpen: false }

  function clearError() {
    failure.value = undefined
  }

  /** Called when the payment may go through from here on, whatever becomes of this dialog and its window. */
  function follow(intentId: string, { teamId }: Attempt) {
    if (!intentId) return
    if (flow === 'topup') keepKey(lastSent.order, lastSent.key, { mayHaveCharged: true, intentId })
    followedIntentId = intentId
    openPayments.keep({ intentId, teamId, flow, isInForm: true })
  }

  /** Leaves a payment to the store of open ones, since this dialog won't learn how it ends. */
  async function letGo(intentId = followedIntentId) {
    if (intentId === followedIntentId) followedIntentId = ''
    if (intentId) await openPayments.letGo(intentId)
  }

  function stopFollowing() {
    openPayments.forget(followedIntentId)
    followedIntentId = ''
  }

  /** Returns to the review, with this text. */
  function fail(text: string, raw?: unknown) {
    stopFollowing()
    confirming.value = false
    step.value = undefined
    failure.value = { text, raw }
  }

  function failWith(error: unknown, fallback = t('billing.pay.channelErrorFallback')) {
    fail(resolveApiErrorMessage(error, fallback) || fallback, error)
  }

  function close() {
    stopFollowing()
    step.value = undefined
    open.value = false
  }

  function closeUnconfirmed({ attempt, intentId = '' }: Paid) {
    reportUnknownOutcome(attempt.teamId)
    follow(intentId, attempt)
    void letGo()
    close()
  }

  async function pay(request: PayRequest) {
    if (!open.value || submitting.value || confirming.value || step.value) return
    const attempt = { teamId: getCurrentTeamId(), isCurrent: generation.begin() }
    const choice = { teamId: attempt.teamId, ...choiceOf(request.selection) }
    // Only a top-up can be sold twice, and only a saved method is charged by the call itself.
    const mayCharge = flow === 'topup' && !!choice.paymentInstrumentId
    submitting.value = true
    clearError()
    try {
      await request.prepare?.(attempt)
      if (!attempt.isCurrent()) return
      const order = { flow, ...request.order, ...choice }
      const sent = { order, key: '' }
      const send = (key: string) => {
        lastSent = Object.assign(sent, { key })
        return joinCall(key, () => request.call({ ...choice, idempotencyKey: key }))
      }
      const buy = () => sendOnce(order, send, { mayCharge })
      // Often only the answer was lost, and the same key brings it again. A top-up in doubt is left to its payer.
      const answer = await (flow === 'topup' ? buy() : repeatIfUnanswered(buy, attempt.isCurrent))
      if (attempt.isCurrent()) await request.onAnswer(answer, attempt)
      else if (answer.status !== 'SUCCEEDED') await leaveUnseen(answer.intent_id, attempt, sent)
    } catch (error) {
      failedTeamId = attempt.teamId
      if (attempt.isCurrent() && !request.onFailure?.(error)) failWith(error)
    } finally {
      if (attempt.isCurrent()) submitting.value = false
    }
  }

  function beginStep(answer: CheckoutResult & { checkout: CheckoutDescriptor }, attempt: Attempt) {
    const intentId = firstText(answer.intent_id, answer.checkout.intent_id)
    // The server refuses to sell a plan twice, but not to top up twice: the same top-up has to lead back to this payment.
    const isOpen = openPayments.isOpen(intentId)
    if (flow === 'topup') keepKey(lastSent.order, lastSent.key, { mayHaveCharged: isOpen, intentId })
    doubt = { isOpen, wasOpen: isOpen }
    confirming.value = false
    step.value = {
      checkout: answer.checkout,
      status: answer.status ?? '',
      intentId,
      invoiceId: answer.invoice_id ?? '',
      mandateId: answer.mandate_id ?? '',
      attempt,
    }
  }

  /** True when the subscriptions show the payment. When they don't in time, the dialog says so and closes. */
  async function confirmOnSubscriptions(
    paid: Paid,
    predicate: (subscriptions: Subscription[]) => boolean,
  ): Promise<boolean> {
    const { intentId } = paid
    const { teamId, isCurrent } = paid.attempt
    confirming.value = true
    // Reading the intent makes the server ask the provider, instead of waiting to be told.
    if (intentId) await readOrNull((signal) => getPaymentIntent(intentId, teamId, signal))
    const isSettled = await pollPlatformSubscriptionSettled({
      teamId,
      predicate,
      isCancelled: () => !isCurrent(),
    })
    if (isCurrent() && !isSettled) closeUnconfirmed(paid)
    return isCurrent() && isSettled
  }

  async function confirmStep(done: PaymentStep) {
    confirming.value = true
    step.value = undefined
    follow(done.intentId, done.attempt)
    try {
      await options.confirm(done)
    } catch (error) {
      void letGo(done.intentId)
      if (done.attempt.isCurrent()) failWith(error, t('billing.checkoutReturn.confirmFailed'))
    }
  }

  /**
   * Whether a step that the payer has left took the money all the same: an element also reports a failure when only
   * the provider's answer was lost. While that is open, the payment stays among the open ones.
   */
  async function hasTakenMoney(
    { intentId, attempt }: Pick<PaymentStep, 'intentId' | 'attempt'>,
    isOpen = doubt.isOpen,
    { order, key } = lastSent,
  ): Promise<boolean> {
    if (!intentId) return false
    if (flow === 'topup') keepKey(order, key, { mayHaveCharged: true, intentId })
    openPayments.keep({ intentId, teamId: attempt.teamId, flow, isInForm: true })
    const intent = await readOrNull((signal) => getPaymentIntent(intentId, attempt.teamId, signal))
    if (/_(SUCCEEDED|PROCESSING)$/.test(intent?.status ?? '')) return true
    const isSettled = isPaymentIntentSettled(intent?.status)
    if (intent && (isSettled || !isOpen)) {
      if (!isSettled) markUncharged(order)
      openPayments.forget(intentId)
    }
    return false
  }

  /** Deals with a step that came after the payer had closed the dialog: an earlier try may have been paid by now. */
  async function leaveUnseen(intentId = '', attempt: Attempt, sent: typeof lastSent) {
    const isSentAgain = lastSent !== sent && lastSent.key === sent.key
    if (isSentAgain) return
    await hasTakenMoney({ intentId, attempt }, openPayments.isOpen(intentId), sent)
    await letGo(intentId)
  }

  async function cancelStep() {
    const left = step.value
    if (!left) return
    step.value = undefined
    submitting.value = true
    const isTaken = await hasTakenMoney(left)
    const isCurrent = left.attempt.isCurrent()
    if (isCurrent) submitting.value = false
    if (isCurrent && isTaken) await confirmStep(left)
    else await letGo(left.intentId)
  }

  async function reset() {
    const left = step.value
    const intentId = left?.intentId ?? followedIntentId
    generation.advance()
    submitting.value = false
    confirming.value = false
    step.value = undefined
    clearError()
    schedulePostSettlementBillingRefresh(queryCache, failedTeamId)
    failedTeamId = ''
    options.onReset?.()
    // A payment on its provider's page is followed since it was handed over.
    if (isHostedRedirectDescriptor(left?.checkout)) return
    if (left) await hasTakenMoney(left)
    await letGo(intentId)
  }

  /** Closes the dialog without asking, whatever it is doing. */
  function abandon(teamId: string) {
    generation.advance()
    if (flow === 'topup' && confirming.value) reportUnknownOutcome(teamId)
    confirming.value = false
    if (open.value) open.value = false
  }

  watch([open, () => JSON.stringify(options.subject?.())], reset)
  watch(getCurrentTeamId, (_next, former) => abandon(former), { flush: 'sync' })
  onDeactivated(() => abandon(getCurrentTeamId()))
  onScopeDispose(() => {
    generation.advance()
    void letGo()
  })

  const handlers = {
    'onUpdate:open': (wanted: boolean) => (open.value = wanted),
    onSelectionChange(next: PaySelection | null) {
      if (next?.key !== selection.value?.key) clearError()
      selection.value = next
    },
    onCheckoutSent() {
      doubt.isOpen = true
      if (step.value) follow(step.value.intentId, step.value.attempt)
    },
    async onCheckoutSucceeded({ intentId }: CheckoutMountResult) {
      if (step.value) await confirmStep({ ...step.value, intentId: firstText(step.value.intentId, intentId) })
    },
    onCheckoutFailed(error: Error) {
      doubt.isOpen = doubt.wasOpen
      // An embedded element shows its own error, and stays for another card.
      if (!isHostedRedirectDescriptor(step.value?.checkout)) return
      markUncharged(lastSent.order)
      failWith(error)
    },
    onCheckoutCancelled: cancelStep,
    onCheckoutHandedOff: close,
    onMethodAdded: clearError,
    onRetryMethods: () => Promise.all(failedReads.value.map(({ refetch }) => refetch())),
  }

  const failedReads = computed(() =>
    offersMethods() ? [methods, channels].filter(({ error }) => error.value) : [],
  )
  const methodsFailure = computed(() => {
    const raw = failedReads.value[0]?.error.value
    if (!raw) return undefined
    return {
      text: resolveApiErrorMessage(raw, t('billing.topUp.optionsFailed'), { prefixFallback: true }),
      raw,
      retrying: failedReads.value.some(({ isLoading }) => isLoading.value),
      isBlocking: failedReads.value.some(({ data }) => !data.value),
    }
  })

  /** Until both lists are there, the preselected method could change under the pointer. */
  const isLoadingMethods = computed(
    () => offersMethods() && [methods, channels].some(({ data, error }) => !data.value && !error.value),
  )

  /** Bind it to `TavroPaySheet`; the dialog adds what is bought, and `submit`. */
  const sheet = computed(() => ({
    ...handlers,
    open: open.value,
    instruments: methods.data.value,
    providers: channels.data.value?.providers,
    stateLoading: isLoadingMethods.value,
    methodsFailure: methodsFailure.value,
    submitError: failure.value?.text,
    submitErrorRaw: failure.value?.raw,
    submitting: submitting.value,
    confirming: confirming.value,
    activeCheckout: step.value?.checkout,
    actionHint: step.value?.status === 'REQUIRES_ACTION' ? t('billing.changePlan.actionRequiredHint') : '',
    returnPath: buildBillingCheckoutReturnPath({
      intentId: step.value?.intentId,
      subscriptionInvoiceId: flow === 'topup' ? '' : step.value?.invoiceId,
      flow,
    }),
  }))

  return {
    sheet,
    methods,
    channels,
    selection,
    step,
    submitting,
    confirming,
    pay,
    follow,
    beginStep,
    confirmOnSubscriptions,
    fail,
    clearError,
    close,
    closeUnconfirmed,
  }
}
