/** Keeps one provider's element mounted for a descriptor, and reports what becomes of the payment in it. */
import { nextTick, onScopeDispose, type Ref, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { loadAirwallex, loadStripe } from '@/components/payment/provider-kits'
import type { CheckoutDescriptor } from '@/composables/api/billing/payment-types'
import { getCurrentTeamId } from '@/lib/api-client'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import { resolvePaymentDeclineMessage } from '@/utils/payment-decline'
import { withTeam } from '@/utils/payment-return'
import { trimmedText } from '@/utils/records'
import {
  buildAirwallexDropInOptions,
  initAirwallex,
  isCompleteAirwallexDescriptor,
  normalizeMountKind,
  resolveCheckoutPathUrl,
} from './checkout-handoff'
import type { AirwallexEvent, KitElement, StripeElements, StripeError, StripeKit } from './kit-types'
import type { CheckoutMountResult } from './pay-sheet-types'

/**
 * `checkout` is read anew at each mount and submit, and the watcher follows its fields. It
 * therefore has to be a reactive object whose fields the caller changes, not a snapshot.
 */
interface CheckoutElementOptions {
  checkout: { descriptor: CheckoutDescriptor; returnPath: string; savePaymentMethod: boolean }
  container: Readonly<Ref<HTMLElement | null>>
  /** The card is being sent, and may be charged whatever the parent does. */
  onSent: () => void
  onSucceeded: (result: CheckoutMountResult) => void
  /**
   * The error carries a technical code as its message, such as `STRIPE_JS_UNAVAILABLE`. What the
   * payer reads is in `errorText`.
   */
  onFailed: (error: Error) => void
  onCancelled: () => void
}

/**
 * A change in one of these tears the element down and mounts a new one. A field that a mount
 * depends on has to be listed here, or the old element stays on the page.
 */
const WATCHED_FIELDS = [
  'mount_kind',
  'provider_code',
  'env',
  'publishable_key',
  'intent_id',
  'consent_id',
  'client_secret',
  'customer_id',
  'currency',
  'country_code',
  'redirect_url',
] as const

/**
 * Mounts at once, and again whenever a watched value changes. The Airwallex drop-in has its own
 * confirm button and reports through its events, while a Stripe element waits for the caller to
 * run `submitStripeElement`.
 */
export function useCheckoutElement({
  checkout,
  container,
  onSent,
  onSucceeded,
  onFailed,
  onCancelled,
}: CheckoutElementOptions) {
  const { t, locale } = useI18n()
  const initialising = ref(false)
  const ready = ref(false)
  const submitting = ref(false)
  const errorText = ref('')
  // Shared by mounts and submits, so tearing an element down also silences a confirmation that is
  // still waiting for its answer.
  const mountGeneration = createGeneration()
  let element: KitElement | undefined
  // Set only while a Stripe element is in place; `submitStripeElement` does nothing without it.
  let stripe: { kit: StripeKit; elements: StripeElements } | undefined

  /** Shows a failure. With a decline code, the text says what the payer can do. */
  function failWith(failure: Error | string, declineCode?: string) {
    errorText.value = declineCode?.trim()
      ? resolvePaymentDeclineMessage(declineCode, t)
      : t('billing.checkout.failed')
    initialising.value = false
    submitting.value = false
    onFailed(failure instanceof Error ? failure : new Error(failure))
  }

  function succeed(ids: Pick<CheckoutMountResult, 'intentId' | 'consentId'>) {
    submitting.value = false
    const { descriptor } = checkout
    onSucceeded({ mountKind: normalizeMountKind(descriptor), providerCode: descriptor.provider_code, ...ids })
  }

  function markReady() {
    initialising.value = false
    ready.value = true
  }

  async function mountAirwallex(descriptor: CheckoutDescriptor, isCurrent: IsCurrent) {
    // What is thrown here or further down ends in the catch of `remount`, which shows it through
    // `failWith`.
    if (!isCompleteAirwallexDescriptor(descriptor)) throw new Error('INVALID_AIRWALLEX_CHECKOUT_DESCRIPTOR')
    const kit = await loadAirwallex()
    if (!isCurrent()) return
    await initAirwallex(kit, descriptor, locale.value)
    // Lets Vue render first, since the container may appear only with the state that led to this
    // mount.
    await nextTick()
    if (!isCurrent()) return
    const dropIn = await kit.createElement('dropIn', buildAirwallexDropInOptions(descriptor, checkout))
    if (!isCurrent() || !container.value) return
    if (!dropIn) throw new Error('AIRWALLEX_SDK_LOAD_FAILED')
    element = dropIn
    dropIn.mount(container.value)
    // Events of a drop-in that has been replaced are dropped here, so no handler has to check for
    // itself.
    const on = (name: Parameters<typeof dropIn.on>[0], handle: (event?: AirwallexEvent) => void) =>
      dropIn.on(name, (event) => isCurrent() && handle(event))
    on('ready', markReady)
    on('clickConfirmButton', onSent)
    on('cancel', onCancelled)
    on('success', (event) =>
      succeed({
        intentId: event?.detail?.intent?.id || descriptor.intent_id,
        consentId: event?.detail?.consent?.id || descriptor.consent_id,
      }),
    )
    // The code serves twice: as the error's message and as the decline code that picks the payer's
    // text. Without one, the payer gets the general sentence.
    on('error', (event) => {
      const code = trimmedText(event?.detail?.error?.code)
      failWith(code || 'AIRWALLEX_ELEMENT_ERROR', code)
    })
  }

  async function mountStripe(descriptor: CheckoutDescriptor, isCurrent: IsCurrent) {
    const publishableKey = trimmedText(descriptor.publishable_key)
    const clientSecret = trimmedText(descriptor.client_secret)
    if (!publishableKey || !clientSecret) throw new Error('INVALID_STRIPE_CHECKOUT_DESCRIPTOR')
    const kit = await loadStripe(publishableKey)
    if (!kit) throw new Error('STRIPE_JS_UNAVAILABLE')
    await nextTick()
    if (!isCurrent() || !container.value) return
    stripe = { kit, elements: kit.elements({ clientSecret }) }
    const payment = stripe.elements.create('payment')
    element = payment
    payment.on('ready', () => isCurrent() && markReady())
    payment.on(
      'loaderror',
      ({ error }) => isCurrent() && failWith(error?.code || 'STRIPE_ELEMENT_LOAD_ERROR'),
    )
    // Mounted last, when the listeners are in place, so that neither `ready` nor `loaderror` can
    // be missed.
    payment.mount(container.value)
  }

  async function confirmWithStripe({ kit, elements }: NonNullable<typeof stripe>, isCurrent: IsCurrent) {
    // The decline code is the more precise one: for `card_declined` with `insufficient_funds`, the
    // payer reads about the funds.
    const codeOf = (error: StripeError) => error.decline_code || error.code
    // Stripe checks the form here and charges nothing yet, which is why `onSent` comes only after
    // it.
    const { error: invalid } = await elements.submit()
    if (!isCurrent()) return
    if (invalid) return failWith(invalid.code || 'STRIPE_SUBMIT_INVALID', codeOf(invalid))

    const { descriptor, returnPath } = checkout
    const isSetup = normalizeMountKind(descriptor) === 'STRIPE_SETUP_ELEMENT'
    onSent()
    // With `if_required`, a plain card is answered here. A method that needs its own page leaves
    // for `return_url` instead, and nothing below runs.
    const { error, paymentIntent, setupIntent } = await kit[isSetup ? 'confirmSetup' : 'confirmPayment']({
      elements,
      confirmParams: { return_url: resolveCheckoutPathUrl(withTeam(returnPath, getCurrentTeamId())) },
      redirect: 'if_required',
    })
    if (!isCurrent()) return
    if (error)
      failWith(codeOf(error) || `STRIPE_CONFIRM_${isSetup ? 'SETUP' : 'PAYMENT'}_FAILED`, codeOf(error))
    else if (isSetup) succeed({ consentId: setupIntent?.id || descriptor.consent_id })
    else succeed({ intentId: paymentIntent?.id || descriptor.intent_id })
  }

  // Ignores a second click while one is under way. After a failure `submitting` is false again,
  // and the same element takes another try.
  async function submitStripeElement() {
    if (!stripe || !ready.value || submitting.value) return
    const isCurrent = mountGeneration.begin()
    submitting.value = true
    errorText.value = ''
    try {
      await confirmWithStripe(stripe, isCurrent)
    } catch (error) {
      if (isCurrent()) failWith(error instanceof Error ? error : 'STRIPE_CONFIRM_ERROR')
    }
  }

  function cleanupMountedElements() {
    // Comes first, so that events fired during the teardown find themselves out of date.
    mountGeneration.advance()
    // Each step has its own try: when `unmount` throws, `destroy` still runs.
    for (const step of ['unmount', 'destroy'] as const) {
      try {
        element?.[step]?.()
      } catch {
        // The kits throw for an element whose container is gone already.
      }
    }
    element = undefined
    stripe = undefined
  }

  async function remount() {
    cleanupMountedElements()
    const isCurrent = mountGeneration.begin()
    const kind = normalizeMountKind(checkout.descriptor)
    initialising.value = true
    ready.value = false
    submitting.value = false
    errorText.value = ''
    const isDropIn = kind === 'AIRWALLEX_DROPIN'
    try {
      // An unknown kind loads no kit and fails at once; an empty one is reported as
      // `UNSUPPORTED_CHECKOUT_MOUNT_KIND:EMPTY`.
      if (isDropIn) await mountAirwallex(checkout.descriptor, isCurrent)
      else if (isStripeKind(kind)) await mountStripe(checkout.descriptor, isCurrent)
      else failWith(`UNSUPPORTED_CHECKOUT_MOUNT_KIND:${kind || 'EMPTY'}`)
    } catch (error) {
      // A mount that fails after a newer one has begun must not put its error over the new
      // element.
      if (isCurrent())
        failWith(error instanceof Error ? error : `${isDropIn ? 'AIRWALLEX' : 'STRIPE'}_SDK_LOAD_FAILED`)
    }
  }

  // Field by field: an equal descriptor in a new object must not wipe what the payer has typed.
  watch(
    [
      ...WATCHED_FIELDS.map((field) => () => checkout.descriptor[field]),
      () => checkout.returnPath,
      () => checkout.savePaymentMethod,
    ],
    remount,
    { immediate: true },
  )
  onScopeDispose(cleanupMountedElements)

  return { initialising, ready, submitting, errorText, submitStripeElement }
}

export const isStripeKind = (kind: string) =>
  kind === 'STRIPE_PAYMENT_ELEMENT' || kind === 'STRIPE_SETUP_ELEMENT'
