import { expect, it, vi } from 'vitest'
import { ref } from 'vue'
import type { PaymentInstrument, PaymentProviderOption } from '@/composables/api/billing/payment-types'
import { normalizeDeclineReason } from '@/utils/payment-decline'
import {
  buildPaymentMethodSetupReturnPath,
  hasPositiveCheckoutReturnHint,
  parsePaymentMethodSetupReturnQuery,
} from '@/utils/payment-return'
import { buildAirwallexDropInOptions, performHostedCheckoutRedirect } from './checkout-handoff'
import {
  formatInstrumentTitle,
  isCardNaturallyExpired,
  resolveInstrumentOriginHint,
} from './payment-instruments'
import { useTavroPayMethods } from './useTavroPayMethods'

const saved = (id: string, more: PaymentInstrument = {}): PaymentInstrument => ({
  payment_instrument_id: id,
  status: 'PAYMENT_INSTRUMENT_STATUS_ACTIVE',
  mandate_status: 'PAYMENT_MANDATE_STATUS_ACTIVE',
  display_brand: 'visa',
  display_last4: '4242',
  ...more,
})

it.for<[PaymentInstrument, string]>([
  [{}, 'Visa •••• 4242'],
  [{ wallet_type: 'ApplePay', display_brand: 'Master-Card' }, 'Apple Pay · Mastercard •••• 4242'],
  [{ wallet_type: 'apple_pay', display_brand: 'apple pay' }, 'Apple Pay •••• 4242'],
  [{ display_brand: 'cartes_bancaires' }, 'Cartes Bancaires •••• 4242'],
  [{ display_brand: 'élan_co-op' }, 'Élan Co-Op •••• 4242'],
  [{ display_brand: 'link', display_last4: '', display_name: 'a@b.test' }, 'Stripe Link · a@b.test'],
])('names %j', ([more, title]) => {
  expect(formatInstrumentTitle(saved('a', more), 'Card')).toBe(title)
})

it('lets a card pay to the end of its month', () => {
  const card = { exp_year: 2026, exp_month: 12 }
  expect(isCardNaturallyExpired(card, new Date('2026-12-31T23:59:59Z'))).toBe(false)
  expect(isCardNaturallyExpired(card, new Date('2027-01-01T00:00:00Z'))).toBe(true)
})

it('names the channel only of a card that is saved twice', () => {
  const at = (code: string, type: string) =>
    saved(code, { provider_code: code, provider_type: type, provider_name: code })
  const labelAmong = (...others: PaymentInstrument[]) =>
    resolveInstrumentOriginHint(at('eu', 'stripe'), others)?.providerLabel
  expect([labelAmong(), labelAmong(at('x', 'airwallex')), labelAmong(at('us', 'stripe'))]).toEqual([
    undefined,
    'Stripe',
    'eu',
  ])
})

it('keeps a chosen channel while the amount is out of its range, but not when it refuses for good', () => {
  const providers = ref<PaymentProviderOption[]>([{ provider_code: 'a' }, { provider_code: 'b' }])
  const { selection, selectProvider } = useTavroPayMethods({ mode: 'one-time', instruments: [], providers })
  const keyWhen = (unavailable_reason?: string) => {
    providers.value = [
      { provider_code: 'a' },
      { provider_code: 'b', available: !unavailable_reason, unavailable_reason },
    ]
    return selection.value?.key
  }
  selectProvider('b')
  expect(['exceeds maximum amount', 'currency not supported', undefined].map(keyWhen)).toEqual([
    'provider:b',
    'provider:a',
    'provider:b',
  ])
})

it('preselects the subscription’s method, then the default, and never guesses among saved ones', () => {
  const keyOf = (...instruments: PaymentInstrument[]) =>
    useTavroPayMethods({
      mode: 'recurring',
      instruments,
      providers: [{ provider_code: 'a', supports_mit: true }],
      preferredMandateId: 'm',
    }).selection.value?.key
  const byDefault = saved('default', { is_team_default: true })
  expect(keyOf(byDefault, saved('own', { mandate_id: 'm' }))).toBe('instrument:own')
  expect(keyOf(byDefault, saved('own', { mandate_id: 'm', provider_active: false }))).toBe(
    'instrument:default',
  )
  expect(keyOf(saved('one'), saved('two'))).toBeUndefined()
  expect(keyOf()).toBe('provider:a')
})

it('leaves only for a sound hosted checkout that is still wanted', async () => {
  const assign = vi.spyOn(location, 'assign').mockImplementation(() => {})
  const redirect = (redirect_url: string) => ({ mount_kind: ' redirect_url ', redirect_url })
  await expect(performHostedCheckoutRedirect(redirect('http://pay.test'))).rejects.toThrow(
    'UNSAFE_REDIRECT_URL',
  )
  await expect(performHostedCheckoutRedirect({})).rejects.toThrow('KIND:EMPTY')
  await expect(
    performHostedCheckoutRedirect({ mount_kind: 'AIRWALLEX_HPP', client_secret: 's' }),
  ).rejects.toThrow('INVALID')
  expect(await performHostedCheckoutRedirect(redirect('https://pay.test'), { isCancelled: () => true })).toBe(
    false,
  )
  expect(await performHostedCheckoutRedirect(redirect('https://pay.test'))).toBe(true)
  expect(assign.mock.calls).toEqual([['https://pay.test/']])
})

it.for([
  [{ customer_id: 'c' }, false, true],
  [{ intent_id: 'i', consent_id: 'x' }, false, true],
  [{ intent_id: 'i', customer_id: 'c' }, true, true],
  [{ intent_id: 'i', customer_id: 'c' }, false, false],
] as const)('asks for a consent with %j, saving %s: %s', ([descriptor, savePaymentMethod, asks]) => {
  expect('payment_consent' in buildAirwallexDropInOptions(descriptor, { savePaymentMethod })).toBe(asks)
})

it('reads back the address that it wrote, and lets a bad hint win', () => {
  const setup = { mandateId: 'a b&c', setAsDefault: false, retryOpenInvoice: true, flow: 'past-due' }
  const { searchParams } = new URL(buildPaymentMethodSetupReturnPath(setup), location.origin)
  expect(parsePaymentMethodSetupReturnQuery(Object.fromEntries(searchParams))).toEqual(setup)
  expect(hasPositiveCheckoutReturnHint({ redirect_status: 'succeeded', canceled: ['1'] })).toBe(false)
})

it('finds the reason of a decline however it is spelt', () => {
  expect(['Do-Not Honor', '05', '5', ' N7', 'constructor'].map(normalizeDeclineReason)).toEqual([
    'RESTRICTED_CARD',
    'RESTRICTED_CARD',
    'GENERIC_DECLINE',
    'INVALID_CVC',
    'GENERIC_DECLINE',
  ])
})
