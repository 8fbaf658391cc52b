/** Reads a checkout descriptor, and sends the payer to the provider's page when it is a hosted one. */
import { loadAirwallex } from '@/components/payment/provider-kits'
import { safeHttpsUrl } from '@/composables/api/billing/billing-formatters'
import type { CheckoutDescriptor } from '@/composables/api/billing/payment-types'
import { getPublicOrigin } from '@/lib/api-client'
import { canOpenDesktopExternalUrl, openDesktopExternalUrl } from '@/lib/external-url'
import { BILLING_CHECKOUT_RETURN_PATH } from '@/utils/payment-return'
import { trimmedText } from '@/utils/records'
import type { AirwallexKit, AirwallexOptions } from './kit-types'

type MaybeDescriptor = CheckoutDescriptor | null | undefined

export interface HandOffOptions {
  returnPath?: string
  locale?: string
  savePaymentMethod?: boolean
  isCancelled?: () => boolean
}

const RENEWAL_CONSENT = { next_triggered_by: 'merchant', merchant_trigger_reason: 'scheduled' } as const

export const normalizeMountKind = (descriptor: MaybeDescriptor) =>
  trimmedText(descriptor?.mount_kind).toUpperCase()

export const isHostedRedirectDescriptor = (descriptor: MaybeDescriptor) =>
  ['AIRWALLEX_HPP', 'REDIRECT_URL'].includes(normalizeMountKind(descriptor))

/** The address of a path on the server's public origin: no browser can open that of the desktop window. */
export const resolveCheckoutPathUrl = (path: string) =>
  `${getPublicOrigin() || 'https://localhost'}${path.startsWith('/') ? '' : '/'}${path}`

export const normalizeAirwallexEnv = (raw: string | undefined) =>
  /^(demo|sandbox|dev|staging)$/i.test(trimmedText(raw)) ? 'demo' : 'prod'

export const normalizeAirwallexLocale = (raw: string | undefined) =>
  raw === 'zh' || raw === 'ja' ? raw : 'en'

export const initAirwallex = (kit: AirwallexKit, { env }: CheckoutDescriptor, locale: string | undefined) =>
  kit.init({
    env: normalizeAirwallexEnv(env),
    locale: normalizeAirwallexLocale(locale),
    enabledElements: ['payments'],
  })

/** Without an intent, an Airwallex checkout saves a method and takes no money. */
function airwallexOptions(descriptor: CheckoutDescriptor): AirwallexOptions {
  const intentId = trimmedText(descriptor.intent_id)
  const customerId = trimmedText(descriptor.customer_id)
  return {
    mode: intentId ? 'payment' : 'recurring',
    client_secret: trimmedText(descriptor.client_secret),
    currency: trimmedText(descriptor.currency).toUpperCase() || 'USD',
    ...(intentId && { intent_id: intentId }),
    ...(customerId && { customer_id: customerId }),
  }
}

export function isCompleteAirwallexDescriptor(descriptor: CheckoutDescriptor): boolean {
  const { client_secret, intent_id, customer_id } = airwallexOptions(descriptor)
  return !!(client_secret && (intent_id || customer_id))
}

export function buildAirwallexDropInOptions(
  descriptor: CheckoutDescriptor,
  { savePaymentMethod }: { savePaymentMethod?: boolean } = {},
): AirwallexOptions {
  const options = airwallexOptions(descriptor)
  const asksConsent =
    !options.intent_id || trimmedText(descriptor.consent_id) || (savePaymentMethod && options.customer_id)
  return {
    ...options,
    ...(descriptor.country_code && { country_code: descriptor.country_code }),
    ...(asksConsent && { payment_consent: RENEWAL_CONSENT }),
    autoCapture: true,
  }
}

async function prepareAirwallexPage(descriptor: CheckoutDescriptor, handOff: HandOffOptions) {
  if (!isCompleteAirwallexDescriptor(descriptor)) throw new Error('INVALID_AIRWALLEX_HPP_DESCRIPTOR')
  const kit = await loadAirwallex()
  if (handOff.isCancelled?.()) return undefined
  const payments = (await initAirwallex(kit, descriptor, handOff.locale))?.payments
  if (handOff.isCancelled?.()) return undefined
  if (!payments?.redirectToCheckout) throw new Error('AIRWALLEX_HPP_UNAVAILABLE')

  const options = airwallexOptions(descriptor)
  const savesConsent =
    options.customer_id && (handOff.savePaymentMethod || trimmedText(descriptor.consent_id))
  return () =>
    payments.redirectToCheckout?.({
      ...options,
      env: normalizeAirwallexEnv(descriptor.env),
      country_code: trimmedText(descriptor.country_code).toUpperCase() || 'US',
      ...(options.intent_id && { submitType: savesConsent ? 'subscribe' : 'pay' }),
      ...((!options.intent_id || savesConsent) && { payment_consent: RENEWAL_CONSENT }),
      successUrl: resolveCheckoutPathUrl(handOff.returnPath || BILLING_CHECKOUT_RETURN_PATH),
    })
}

/** Loads what the redirect needs. Returns a function that starts it, or undefined if `isCancelled` came first. */
export async function prepareHostedCheckoutRedirect(
  descriptor: CheckoutDescriptor,
  options: HandOffOptions = {},
): Promise<(() => unknown) | undefined> {
  const kind = normalizeMountKind(descriptor)
  if (kind === 'AIRWALLEX_HPP') return prepareAirwallexPage(descriptor, options)
  if (kind !== 'REDIRECT_URL') throw new Error(`UNSUPPORTED_HOSTED_REDIRECT_KIND:${kind || 'EMPTY'}`)
  const url = safeHttpsUrl(descriptor.redirect_url)
  if (!url) throw new Error('UNSAFE_REDIRECT_URL')
  return () => window.location.assign(url)
}

/**
 * Opens the page that the provider's kit goes to in the system's browser. The desktop window stays, with all that is
 * unsaved or under way in it. Fails when the browser can't be opened.
 */
async function openBesideWindow(leave: () => unknown) {
  const diversion = new AbortController()
  const leaving = new Promise<string>((resolve, reject) => {
    function divert(event: NavigateEvent) {
      const { url } = event.destination
      if (new URL(url).host === location.host) return
      event.preventDefault()
      resolve(url)
    }
    window.navigation.addEventListener('navigate', divert, { signal: diversion.signal })
    Promise.resolve(leave()).catch(reject)
  })
  await openDesktopExternalUrl(await leaving.finally(() => diversion.abort()))
}

/** True when the payer was sent away. Screens go through `useHostedCheckout`, which also brings them back. */
export async function performHostedCheckoutRedirect(
  descriptor: CheckoutDescriptor,
  options: HandOffOptions = {},
) {
  const leave = await prepareHostedCheckoutRedirect(descriptor, options)
  if (!leave || options.isCancelled?.()) return false
  if (canOpenDesktopExternalUrl()) await openBesideWindow(leave)
  else leave()
  return true
}
