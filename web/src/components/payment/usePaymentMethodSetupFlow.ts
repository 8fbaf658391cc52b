/** Saves a new payment method and, when asked to, pays the overdue invoice with it. */
import { toast } from '@tavro/ui'
import {
  computed,
  type MaybeRefOrGetter,
  onScopeDispose,
  proxyRefs,
  ref,
  shallowRef,
  toValue,
  watch,
} from 'vue'
import { useI18n } from 'vue-i18n'
import type {
  CheckoutDescriptor,
  PaymentMethodSavedPayload,
  PaymentMethodSetupConfirmation,
  PaymentProviderOption,
} from '@/composables/api/billing/payment-types'
import { classifyConfirmPaymentMethodSetup } from '@/composables/api/billing/subscription-rules'
import { useCreatePaymentMethodSetupSession } from '@/composables/api/usePaymentMethods'
import {
  filterSubscriptionProviders,
  pickDefaultSubscriptionProvider,
} from '@/composables/api/useWalletTopup'
import { getCurrentTeamId } from '@/lib/api-client'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import { resolvePaymentDeclineMessage } from '@/utils/payment-decline'
import {
  BILLING_PAGE_PATH,
  buildBillingCheckoutReturnPath,
  buildPaymentMethodSetupBaseReturnPath,
  buildPaymentMethodSetupReturnPath,
} from '@/utils/payment-return'
import { trimmedText } from '@/utils/records'
import { isHostedRedirectDescriptor } from './checkout-handoff'
import { MANDATE_ERRORS, toastSetupOutcome } from './confirm-setup'
import { resolveProviderDisplayName } from './payment-instruments'
import { usePayments } from './payments'
import { useHostedCheckout } from './useHostedCheckout'
import { productionPool } from './useTavroPayMethods'

export type PaymentMethodSetupFlow = ReturnType<typeof usePaymentMethodSetupFlow>

interface SetupFlowOptions {
  providers: MaybeRefOrGetter<PaymentProviderOption[]>
  setAsDefault?: MaybeRefOrGetter<boolean>
  retryOpenInvoice?: MaybeRefOrGetter<boolean>
  dueAmountLabel?: MaybeRefOrGetter<string>
  onBeforeHostedRedirect?: () => void
  /** The provider's page has opened in the system's browser, and the window is still there. */
  onHandedOff?: () => void
  onErrorFallback?: () => void
  onSaved?: (saved: PaymentMethodSavedPayload) => unknown
}

export function usePaymentMethodSetupFlow(options: SetupFlowOptions) {
  const { t } = useI18n()
  const createSession = useCreatePaymentMethodSetupSession()
  const handOff = useHostedCheckout()
  const payments = usePayments()
  // Each guarded run takes an isCurrent from here. Once a newer run, a reset or the end of the
  // scope has moved the generation on, the older run must stop after its next await, before it
  // touches shared state or calls a callback.
  const generation = createGeneration()

  /** In "retry-action" the method is saved, and the bank asks to verify the invoice's payment. */
  const step = ref<'idle' | 'setup' | 'confirming' | 'retry-action'>('idle')
  const creatingSession = ref(false)
  const redirecting = ref(false)
  const failure = shallowRef<{ text: string; raw: unknown }>()
  const activeDescriptor = shallowRef<CheckoutDescriptor | null>(null)
  const returnPath = ref(BILLING_PAGE_PATH)
  const chosenCode = ref('')
  // Kept outside the refs because no label or template reads it. startSession sets it and
  // confirmMandate sends it, so a session must have answered before a mounted form can be
  // confirmed.
  let mandateId = ''
  let retryIntentId = ''

  const busy = computed(() => creatingSession.value || redirecting.value)
  const eligibleProviders = computed(() => filterSubscriptionProviders(toValue(options.providers)))
  // The default comes from the production pool, but an explicit choice may be any eligible
  // provider, a sandbox one included.
  const defaultProvider = computed(() =>
    pickDefaultSubscriptionProvider(productionPool(eligibleProviders.value)),
  )
  // A chosen code that is no longer in the eligible list falls back to the default without being
  // erased, so it applies again if the provider returns.
  const selectedProvider = computed(
    () =>
      eligibleProviders.value.find(({ provider_code }) => provider_code === chosenCode.value) ??
      defaultProvider.value,
  )
  const selectedProviderCode = computed(() => selectedProvider.value?.provider_code ?? '')
  // One source for the session request, both return paths and the confirmation, so that they agree
  // on the same wishes. Without options a method becomes the default and no invoice is retried.
  const wish = computed(() => {
    const retryOpenInvoice = toValue(options.retryOpenInvoice) ?? false
    const flow = retryOpenInvoice ? 'past-due' : 'setup'
    return { setAsDefault: toValue(options.setAsDefault) ?? true, retryOpenInvoice, flow }
  })

  const providerDisplayName = (option: PaymentProviderOption) => resolveProviderDisplayName(option, t)
  const providerName = computed(() =>
    selectedProvider.value ? providerDisplayName(selectedProvider.value) : '',
  )
  const dueAmount = () => trimmedText(toValue(options.dueAmountLabel))
  const saveAndPayLabel = () =>
    t(dueAmount() ? 'billing.pastDue.saveAndPayAmount' : 'billing.pastDue.saveAndPay', {
      amount: dueAmount(),
    })

  const footerNoticeText = computed(() => {
    const provider = providerName.value
    const pays = wish.value.retryOpenInvoice
    if (!provider) return t(pays ? 'billing.pay.setupAndPayNeutralNotice' : 'billing.pay.setupNeutralNotice')
    return t(`billing.paymentMethods.${pays ? 'providerSetupAndPayNotice' : 'providerSetupNotice'}`, {
      provider,
    })
  })

  const primaryCtaLabel = computed(() => {
    const provider = providerName.value
    if (redirecting.value) return t('billing.checkout.redirecting')
    if (!wish.value.retryOpenInvoice) {
      return t(provider ? 'billing.paymentMethods.continueWithProvider' : 'billing.pay.setupContinueCta', {
        provider,
      })
    }
    // The provider is named only where that tells the payer something: with two eligible providers
    // and no due amount the label names the selected one, while with a single provider, or with an
    // amount to show, it is the save-and-pay label.
    if (dueAmount() || !provider || eligibleProviders.value.length === 1) return saveAndPayLabel()
    return t('billing.paymentMethods.continueAndPayWithProvider', { provider })
  })

  const mountSubmitLabel = computed(() => {
    if (step.value === 'retry-action') return t('billing.checkout.payNow')
    return wish.value.retryOpenInvoice ? saveAndPayLabel() : t('billing.paymentMethods.saveMethod')
  })

  function clearError() {
    failure.value = undefined
  }

  // Leaves failure, mandateId and returnPath alone: fail sets its message right after this call,
  // and a later confirmation still needs the mandate.
  function backToIdle() {
    step.value = 'idle'
    creatingSession.value = false
    redirecting.value = false
    activeDescriptor.value = null
  }

  // The state is cleared before the message is set, so whoever reacts to onErrorFallback finds the
  // flow idle and the error already readable.
  function fail(text: string, raw: unknown = null) {
    backToIdle()
    failure.value = { text, raw }
    options.onErrorFallback?.()
  }

  // Common frame of startSession and onMountSucceeded: it fixes the team at the start of the run
  // and turns whatever is thrown into a failure. An error from an outdated run is dropped, since
  // it would otherwise wipe the state of the run that replaced it.
  async function guarded(work: (teamId: string, isCurrent: IsCurrent) => Promise<void>) {
    const isCurrent = generation.begin()
    try {
      await work(getCurrentTeamId(), isCurrent)
    } catch (error) {
      const fallback = t('billing.pay.channelErrorFallback')
      if (isCurrent()) fail(resolveApiErrorMessage(error, fallback) || fallback, error)
    }
  }

  /** Shows the checkout as the given step, or hands it to the provider's page. */
  async function present(checkout: CheckoutDescriptor, as: 'setup' | 'retry-action', isCurrent: IsCurrent) {
    backToIdle()
    // A descriptor that isn't a hosted redirect is mounted in the page: the step stays at "setup"
    // or "retry-action" until onMountSucceeded or a cancel.
    if (!isHostedRedirectDescriptor(checkout)) {
      activeDescriptor.value = checkout
      step.value = as
      return
    }
    redirecting.value = true
    if (as === 'setup') options.onBeforeHostedRedirect?.()
    const isReleased = await handOff(checkout, {
      returnPath: returnPath.value,
      savePaymentMethod: as === 'setup',
      isCancelled: () => !isCurrent(),
    })
    // When the hand-off isn't released, redirecting stays true, which keeps busy on and blocks
    // another start. Only a released and still current run goes back to idle and reports
    // onHandedOff.
    if (!isReleased || !isCurrent()) return
    backToIdle()
    options.onHandedOff?.()
  }

  async function startSession(providerCode = selectedProviderCode.value) {
    // Refuses a second start while a session is being made, a redirect is under way or a form is
    // mounted, so one mandate at a time is in play.
    if (busy.value || step.value !== 'idle' || !providerCode) return
    creatingSession.value = true
    clearError()
    await guarded(async (teamId, isCurrent) => {
      // This return path is built without a mandate, because the id exists only once the session
      // has answered; the full path replaces it below.
      const order = {
        ...wish.value,
        providerCode,
        returnPath: buildPaymentMethodSetupBaseReturnPath(wish.value),
        teamId,
      }
      const call = (idempotencyKey: string) => createSession.mutateAsync({ ...order, idempotencyKey })
      const session = await payments.send(order, call, isCurrent)
      // A reset or a change of team during the request must not be overwritten by the late answer,
      // so this comes before mandateId and returnPath are written.
      if (!isCurrent()) return
      // Thrown rather than passed to fail directly, so that guarded handles it like a failed
      // request.
      if (!session.mandate_id || !session.checkout) throw new Error('INVALID_PAYMENT_METHOD_SETUP_SESSION')
      // The payer has begun anew after a failure.
      payments.end(mandateId)
      // Must follow payments.end, which needs the previous id; on a first start that id is still
      // empty.
      mandateId = session.mandate_id
      returnPath.value = buildPaymentMethodSetupReturnPath({ mandateId, ...wish.value })
      await present(session.checkout, 'setup', isCurrent)
    })
  }

  async function report(answer: PaymentMethodSetupConfirmation) {
    const outcome = classifyConfirmPaymentMethodSetup(answer)
    // In these two outcomes the method isn't usable, so onSaved isn't called. In the others it is,
    // and openInvoiceRetried is true only for "saved-and-paid".
    if (outcome.kind === 'mandate-failed' || outcome.kind === 'mandate-incomplete') {
      return fail(t(MANDATE_ERRORS[outcome.kind]))
    }
    backToIdle()
    toastSetupOutcome(outcome, t)
    await options.onSaved?.({
      paymentMethod: answer.payment_method,
      openInvoiceRetried: outcome.kind === 'saved-and-paid',
    })
  }

  async function confirmMandate(teamId: string, isCurrent: IsCurrent) {
    const answer = await payments.confirmSetup({ mandateId, ...wish.value, teamId }, isCurrent)
    if (!isCurrent()) return
    const retry = answer.retry_intent
    // Only a retry that needs the payer's action and brings a checkout leads to a second form.
    // Otherwise, also when no invoice was retried, the answer itself is final and goes to report.
    if (retry?.status !== 'PAYMENT_INTENT_STATUS_REQUIRES_ACTION' || !retry.checkout) return report(answer)
    retryIntentId = trimmedText(retry.intent_id)
    // Set before present, which hands this path to the provider's page; from here on a return
    // concerns the invoice's payment and no longer the mandate.
    returnPath.value = buildBillingCheckoutReturnPath({ intentId: retryIntentId, flow: 'past-due' })
    await present(retry.checkout, 'retry-action', isCurrent)
  }

  async function followInvoicePayment(teamId: string, isCurrent: IsCurrent) {
    const order = { flow: 'past-due', teamId }
    const seen = await payments.follow(order, retryIntentId, isCurrent)
    if (!seen) return
    const { end, sentence, intent } = seen
    // The payer was asked for the bank's verification only, so that is what has failed.
    if (end === 'cancelled') return fail(t('billing.checkoutReturn.actionIncomplete'))
    if (end === 'failed') return fail(resolvePaymentDeclineMessage(intent?.failure_code, t))
    backToIdle()
    if (end === 'paid') toast.success(sentence)
    else payments.sayOpen(order)
    // Called for a payment that is still open too, because the method was saved in the earlier
    // step; openInvoiceRetried is then false.
    await options.onSaved?.({ openInvoiceRetried: end === 'paid' })
  }

  async function onMountSucceeded() {
    // The descriptor is cleared below before any await, so a repeated success event finds none and
    // can't confirm twice.
    if (!activeDescriptor.value) return
    // Has to be read before step becomes "confirming", which no longer tells the two forms apart.
    const confirm = step.value === 'retry-action' ? followInvoicePayment : confirmMandate
    activeDescriptor.value = null
    step.value = 'confirming'
    await guarded(confirm)
  }

  function reset() {
    // Comes first, so that requests still in flight find themselves outdated and leave the cleared
    // state alone.
    generation.advance()
    backToIdle()
    clearError()
    chosenCode.value = ''
    mandateId = ''
    returnPath.value = BILLING_PAGE_PATH
  }

  // Runs within the change of team itself, so no code can go on with a mandate that belongs to the
  // previous team.
  watch(getCurrentTeamId, reset, { flush: 'sync' })
  onScopeDispose(generation.advance)

  return proxyRefs({
    step,
    creatingSession,
    redirecting,
    confirming: computed(() => step.value === 'confirming'),
    busy,
    setupError: computed(() => failure.value?.text ?? ''),
    setupErrorRaw: computed(() => failure.value?.raw),
    activeDescriptor,
    eligibleProviders,
    selectedProvider,
    selectedProviderCode,
    footerNoticeText,
    primaryCtaLabel,
    mountSubmitLabel,
    returnPath,
    providerDisplayName,
    clearError,
    // Picking the provider that is already selected by default stores nothing, so the selection
    // goes on following the default.
    selectProvider({ provider_code }: PaymentProviderOption) {
      if (!provider_code || busy.value || provider_code === selectedProviderCode.value) return
      chosenCode.value = provider_code
      clearError()
    },
    startSession,
    onMountSucceeded,
    cancelActiveMount: backToIdle,
    reset,
  })
}
