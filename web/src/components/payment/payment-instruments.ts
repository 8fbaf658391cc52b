/** Whether a saved payment method can pay, and how it and its channel are named. */
import type { PaymentInstrument, PaymentProviderOption } from '@/composables/api/billing/payment-types'
import { firstText, trimmedText } from '@/utils/records'
import type { Translate } from '@/utils/translate'
import { normalizePaymentBrandKey, resolveKnownBrandDisplayName } from './payment-brands'

type Providers = readonly PaymentProviderOption[]
export type InstrumentUnavailableReason = 'provider-disabled' | 'expired' | 'revoked' | 'inactive'
export type InstrumentOriginHint = { isSandbox: boolean; providerLabel: string }

const CARD_WALLETS: Record<string, string> = {
  PAYMENT_INSTRUMENT_TYPE_APPLE_PAY: 'apple_pay',
  PAYMENT_INSTRUMENT_TYPE_GOOGLE_PAY: 'google_pay',
}

const UNAVAILABLE_OPTION_KEYS = new Map([
  ['currency not supported', 'billing.topUp.unavailable.currency'],
  ['minimum amount not met', 'billing.topUp.unavailable.belowMin'],
  ['exceeds maximum amount', 'billing.topUp.unavailable.aboveMax'],
])

const cardWalletOf = ({ instrument_type = '' }: PaymentInstrument) => CARD_WALLETS[instrument_type] ?? ''
const wechatOf = ({ instrument_type = '' }: PaymentInstrument) =>
  /^PAYMENT_INSTRUMENT_TYPE_WECHAT_(PAY|AGREEMENT)$/.test(instrument_type) ? 'wechat_pay' : ''
const isSameId = (a?: string, b?: string) => !!trimmedText(a) && trimmedText(a) === trimmedText(b)
export const equalsIgnoringCase = (a?: string, b?: string) =>
  trimmedText(a).toUpperCase() === trimmedText(b).toUpperCase()

/** A card is good until the end of its month in UTC. */
export function isCardNaturallyExpired(
  { exp_year, exp_month }: PaymentInstrument,
  now = new Date(),
): boolean {
  const year = Number(exp_year)
  const month = Number(exp_month)
  return year > 0 && month > 0 && year * 12 + month - 1 < now.getUTCFullYear() * 12 + now.getUTCMonth()
}

export const resolveEffectiveSupportsMit = (method: PaymentInstrument, providers: Providers = []) =>
  method.supports_mit ??
  providers.find(
    (option) =>
      isSameId(method.provider_code, option.provider_code) ||
      isSameId(method.provider_id, option.provider_id),
  )?.supports_mit

/** Whether a saved method can pay. It is always charged without the payer's card at hand. */
export const isUsablePaymentInstrument = (method: PaymentInstrument, providers: Providers = []) =>
  !!method.payment_instrument_id &&
  method.status === 'PAYMENT_INSTRUMENT_STATUS_ACTIVE' &&
  method.mandate_status === 'PAYMENT_MANDATE_STATUS_ACTIVE' &&
  method.provider_active !== false &&
  !isCardNaturallyExpired(method) &&
  resolveEffectiveSupportsMit(method, providers) !== false

export function resolveInstrumentUnavailableReason(method: PaymentInstrument): InstrumentUnavailableReason {
  const is = (state: string) =>
    method.status === `PAYMENT_INSTRUMENT_STATUS_${state}` ||
    method.mandate_status === `PAYMENT_MANDATE_STATUS_${state}`
  if (method.provider_active === false) return 'provider-disabled'
  if (is('EXPIRED') || isCardNaturallyExpired(method)) return 'expired'
  return is('REVOKED') ? 'revoked' : 'inactive'
}

export const resolveInstrumentBrandKey = (method: PaymentInstrument | null | undefined) =>
  method ? firstText(method.wallet_type, cardWalletOf(method), method.display_brand, wechatOf(method)) : ''

export const formatRawBrandLabel = (raw: string | null | undefined) =>
  resolveKnownBrandDisplayName(raw) ||
  trimmedText(raw)
    .replaceAll('_', ' ')
    .replace(/(?<![\p{L}\p{M}\p{N}])\p{L}/gu, (initial) => initial.toUpperCase())

export const resolveWalletBrandName = (method: PaymentInstrument) =>
  resolveKnownBrandDisplayName(method.wallet_type) || resolveKnownBrandDisplayName(cardWalletOf(method))

export const formatInstrumentBrandName = (method: PaymentInstrument, fallback: string) =>
  resolveWalletBrandName(method) ||
  formatRawBrandLabel(method.display_brand) ||
  resolveKnownBrandDisplayName(wechatOf(method)) ||
  method.display_name ||
  fallback

/** "Visa •••• 4242", "Apple Pay · Mastercard •••• 1234". */
export function formatInstrumentTitle(method: PaymentInstrument, fallback: string): string {
  const brand = formatInstrumentBrandName(method, fallback)
  const last4 = trimmedText(method.display_last4)
  const holdsCard = ['Apple Pay', 'Google Pay'].includes(resolveWalletBrandName(method))
  const isAccount = !last4 && method.instrument_type !== 'PAYMENT_INSTRUMENT_TYPE_CARD'
  const accountName = isAccount ? trimmedText(method.display_name) : ''
  const detail = holdsCard ? formatRawBrandLabel(method.display_brand) : accountName
  const name = detail && !equalsIgnoringCase(detail, brand) ? `${brand} · ${detail}` : brand
  return last4 ? `${name} •••• ${last4}` : name
}

export const formatInstrumentShortExpiry = ({ exp_month, exp_year }: PaymentInstrument) =>
  exp_month && exp_year ? `${String(exp_month).padStart(2, '0')}/${String(exp_year).slice(-2)}` : ''

function isInOtherChannel(a: PaymentInstrument, b: PaymentInstrument): boolean {
  const field = (['provider_code', 'provider_id'] as const).find(
    (name) => trimmedText(a[name]) && trimmedText(b[name]),
  )
  return field ? !isSameId(a[field], b[field]) : !equalsIgnoringCase(a.provider_type, b.provider_type)
}

function twinsOf(method: PaymentInstrument, all: readonly PaymentInstrument[]) {
  const brandOf = (each: PaymentInstrument) => normalizePaymentBrandKey(resolveInstrumentBrandKey(each))
  if (!brandOf(method)) return []
  return all.filter(
    (other) =>
      other.payment_instrument_id &&
      other.payment_instrument_id !== method.payment_instrument_id &&
      brandOf(other) === brandOf(method) &&
      normalizePaymentBrandKey(other.display_brand) === normalizePaymentBrandKey(method.display_brand) &&
      isSameId(other.display_last4, method.display_last4) &&
      isInOtherChannel(method, other),
  )
}

/** Names the channel of a test card, and of methods that would otherwise read alike. */
export function resolveInstrumentOriginHint(
  method: PaymentInstrument,
  all: readonly PaymentInstrument[],
  providers: Providers = [],
): InstrumentOriginHint | null {
  const option = providers.find(({ provider_code }) => isSameId(method.provider_code, provider_code))
  const isSandbox = method.provider_is_prod === false || option?.is_prod === false
  const twins = twinsOf(method, all)
  if (!isSandbox && twins.length === 0) return null
  const type = firstText(method.provider_type, option?.provider_type)
  const specificName = firstText(method.provider_name, option?.provider_name, method.provider_code)
  const sharesType = type && twins.some((twin) => equalsIgnoringCase(twin.provider_type, type))
  const commonName = sharesType ? '' : resolveKnownBrandDisplayName(type || method.provider_code)
  const providerLabel = commonName || specificName || type
  return providerLabel ? { isSandbox, providerLabel } : null
}

export const formatInstrumentOriginSuffix = (
  hint: InstrumentOriginHint | null,
  formatSandbox: (provider: string) => string,
) => (hint?.isSandbox ? formatSandbox(hint.providerLabel) : (hint?.providerLabel ?? ''))

export const resolveInstrumentOriginSuffix = (
  method: PaymentInstrument,
  all: readonly PaymentInstrument[],
  providers: Providers,
  t: Translate,
) =>
  formatInstrumentOriginSuffix(resolveInstrumentOriginHint(method, all, providers), (provider) =>
    t('billing.paymentMethods.sandboxOriginHint', { provider }),
  )

export const formatProviderDisplayName = (
  option: PaymentProviderOption,
  { wechatPay }: { wechatPay?: string } = {},
) =>
  (normalizePaymentBrandKey(option.provider_type) === 'wechat' && wechatPay) ||
  firstText(option.provider_name, option.provider_code)

export const resolveProviderDisplayName = (option: PaymentProviderOption, t: Translate) =>
  formatProviderDisplayName(option, { wechatPay: t('billing.pay.methodWechatPay') })

export const isAmountRangeUnavailableReason = (reason: string | undefined) =>
  reason === 'minimum amount not met' || reason === 'exceeds maximum amount'

export const resolveUnavailableOptionText = (
  { unavailable_reason = '' }: PaymentProviderOption,
  t: Translate,
) => t(UNAVAILABLE_OPTION_KEYS.get(unavailable_reason) ?? 'billing.topUp.unavailable.other')
