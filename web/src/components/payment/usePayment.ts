/**
 * The core of every paying dialog. It sends one order at a time, for the team that was current at the click, under a key
 * that makes another try harmless; it holds the step that the server asks for, and drops what arrives too late.
 */
import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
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
import { pollPlatformSubscriptionSettled, readOrNull } from '@/composables/api/billing/settlement-polls'
import { usePaymentMethods } from '@/composables/api/usePaymentMethods'
import { getPaymentIntent, usePaymentOptions } from '@/composables/api/useWalletTopup'
import { getCurrentTeamId } from '@/lib/api-client'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import { buildBillingCheckoutReturnPath } from '@/utils/payment-return'
import { firstText } from '@/utils/records'
import { isHostedRedirectDescriptor } from './checkout-handoff'
import type { CheckoutMountResult, PaySelection } from './pay-sheet-types'
import { usePayments } from './payments'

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

const choiceOf = (selection: PaySelection | null) => ({
  paymentInstrumentId:
    selection?.kind === 'instrument' ? selection.instrument.payment_instrument_id : undefined,
  providerCode: selection?.kind === 'provider' ? selection.provider.provider_code : undefined,
})

export function usePayment(options: PaymentOptions) {
  const { open, flow } = options
  const { t } = useI18n()
  const queryCache = useQueryCache()
  const payments = usePayments()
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

  const isPaying = computed(() => submitting.value || confirming.value || !!step.value)
  // While the dialog pays, it tells how that ends; afterwards it may have left a payment that goes on.
  watch(
    isPaying,
    (pays, _paid, onCleanup) => {
      if (pays) onCleanup(payments.tellMyself())
      else void payments.askAll()
    },
    { flush: 'sync' },
  )

  function clearError() {
    failure.value = undefined
  }

  /** Returns to the review, with this text. */
  function fail(text: string, raw?: unknown) {
    confirming.value = false
    step.value = undefined
    failure.value = { text, raw }
  }

  function failWith(error: unknown, fallback = t('billing.pay.channelErrorFallback')) {
    fail(resolveApiErrorMessage(error, fallback) || fallback, error)
  }

  function close() {
    step.value = undefined
    open.value = false
  }

  function sayPaid(teamId: string) {
    toast.success(payments.sentence({ flow, teamId }, 'paid'))
  }

  /** Closes while the payment goes on. Later looks tell how it ends. */
  function closeUnconfirmed({ attempt }: Paid) {
    payments.sayOpen({ flow, teamId: attempt.teamId })
    close()
  }

  async function pay(request: PayRequest) {
    if (!open.value || submitting.value || confirming.value || step.value) return
    const attempt = { teamId: getCurrentTeamId(), isCurrent: generation.begin() }
    const choice = { teamId: attempt.teamId, ...choiceOf(request.selection) }
    submitting.value = true
    clearError()
    try {
      await request.prepare?.(attempt)
      if (!attempt.isCurrent()) return
      const order = { flow, ...request.order, ...choice }
      const call = (idempotencyKey: string) => request.call({ ...choice, idempotencyKey })
      const answer = await payments.send(order, call, attempt.isCurrent)
      if (attempt.isCurrent()) await request.onAnswer(answer, attempt)
    } catch (error) {
      failedTeamId = attempt.teamId
      if (attempt.isCurrent() && !request.onFailure?.(error)) failWith(error)
    } finally {
      if (attempt.isCurrent()) submitting.value = false
    }
  }

  function beginStep(answer: CheckoutResult & { checkout: CheckoutDescriptor }, attempt: Attempt) {
    confirming.value = false
    step.value = {
      checkout: answer.checkout,
      status: answer.status ?? '',
      intentId: firstText(answer.intent_id, answer.checkout.intent_id),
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
    if (!isCurrent()) return false
    if (isSettled) payments.end(intentId)
    else closeUnconfirmed(paid)
    return isSettled
  }

  /** For a purchase that is done once it is paid. */
  async function confirmOnIntent({ intentId = '', attempt }: Paid) {
    const { teamId, isCurrent } = attempt
    confirming.value = true
    const seen = await payments.follow({ flow, teamId }, intentId, isCurrent)
    if (!seen) return
    if (seen.end === 'open') return closeUnconfirmed({ attempt })
    payments.end(intentId)
    if (seen.end !== 'paid') return fail(seen.sentence)
    sayPaid(teamId)
    close()
  }

  async function confirmStep(done: PaymentStep) {
    confirming.value = true
    step.value = undefined
    try {
      await options.confirm(done)
    } catch (error) {
      if (done.attempt.isCurrent()) failWith(error, t('billing.checkoutReturn.confirmFailed'))
    }
  }

  function reset() {
    generation.advance()
    submitting.value = false
    confirming.value = false
    step.value = undefined
    clearError()
    schedulePostSettlementBillingRefresh(queryCache, failedTeamId)
    failedTeamId = ''
    options.onReset?.()
  }

  /** Closes the dialog without asking, whatever it is doing. */
  function abandon(teamId: string) {
    generation.advance()
    if (flow === 'topup' && confirming.value) payments.sayOpen({ flow, teamId })
    confirming.value = false
    if (open.value) open.value = false
  }

  watch([open, () => JSON.stringify(options.subject?.())], reset)
  watch(getCurrentTeamId, (_next, former) => abandon(former), { flush: 'sync' })
  onDeactivated(() => abandon(getCurrentTeamId()))
  onScopeDispose(() => {
    generation.advance()
    void payments.askAll()
  })

  const handlers = {
    'onUpdate:open': (wanted: boolean) => (open.value = wanted),
    onSelectionChange(next: PaySelection | null) {
      if (next?.key !== selection.value?.key) clearError()
      selection.value = next
    },
    onCheckoutSent() {
      if (!step.value) return
      const { intentId, attempt } = step.value
      payments.leave({ flow, teamId: attempt.teamId }, { intentId })
    },
    async onCheckoutSucceeded({ intentId }: CheckoutMountResult) {
      if (step.value) await confirmStep({ ...step.value, intentId: firstText(step.value.intentId, intentId) })
    },
    onCheckoutFailed(error: Error) {
      // An embedded element shows its own error, and stays for another card.
      if (isHostedRedirectDescriptor(step.value?.checkout)) failWith(error)
    },
    onCheckoutCancelled() {
      step.value = undefined
    },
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
    beginStep,
    confirmOnSubscriptions,
    confirmOnIntent,
    fail,
    clearError,
    sayPaid,
    close,
    closeUnconfirmed,
  }
}
