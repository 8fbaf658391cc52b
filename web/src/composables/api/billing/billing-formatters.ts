/** Money is a whole number of minor units, Credits a whole number of micros. Fractions exist only on the screen. */
import { safeHttpUrl } from '@/lib/external-url'
import type { BillingSettings, BillingSettingsInput, Int64 } from './billing-types'

type Given<Value> = Value | null | undefined

const MICROS_PER_CREDIT = 1_000_000
const CREDIT_DIGITS = 6
const MAX_INT64 = 2n ** 63n - 1n

const ZERO_DECIMAL_CURRENCIES = new Set(
  'BIF CLP DJF GNF ISK JPY KMF KRW PYG RWF UGX VND VUV XAF XOF XPF'.split(' '),
)
const THREE_DECIMAL_CURRENCIES = new Set('BHD IQD JOD KWD LYD OMR TND'.split(' '))

/** Anything that is no finite number reads as 0. */
export function centsOf(value: Given<Int64>): number {
  const amount = Number(value ?? 0)
  return Number.isFinite(amount) ? amount : 0
}

export function currencyMinorUnitDigits(currencyCode?: Given<string>, decimalPlaces?: Given<number>): number {
  if (typeof decimalPlaces === 'number' && [0, 1, 2, 3, 4].includes(decimalPlaces)) return decimalPlaces
  const currency = currencyCode?.trim().toUpperCase() ?? ''
  if (!/^[A-Z]{3}$/.test(currency)) return 2
  if (ZERO_DECIMAL_CURRENCIES.has(currency)) return 0
  if (THREE_DECIMAL_CURRENCIES.has(currency)) return 3
  const format = new Intl.NumberFormat('en-US', { style: 'currency', currency })
  return format.resolvedOptions().maximumFractionDigits ?? 2
}

export const currencyMinorUnitFactor = (currencyCode?: Given<string>, decimalPlaces?: Given<number>) =>
  10 ** currencyMinorUnitDigits(currencyCode, decimalPlaces)

export const minorToMajorAmount = (
  minorUnits: Given<Int64>,
  currencyCode?: Given<string>,
  decimalPlaces?: Given<number>,
) => centsOf(minorUnits) / currencyMinorUnitFactor(currencyCode, decimalPlaces)

export function majorToMinorUnits(
  majorAmount: number,
  currencyCode?: Given<string>,
  decimalPlaces?: Given<number>,
): number {
  if (!Number.isFinite(majorAmount)) return 0
  // Moves the decimal point in the text: multiplied in binary, 1.005 dollars would be 100.49999 cents.
  const [digits, exponent] = majorAmount.toExponential().split('e')
  return Math.round(
    Number(`${digits}e${Number(exponent) + currencyMinorUnitDigits(currencyCode, decimalPlaces)}`),
  )
}

export function formatMoney(
  minorUnits: Given<Int64>,
  currency?: Given<string>,
  decimalPlaces?: Given<number>,
): string {
  const digits = currencyMinorUnitDigits(currency, decimalPlaces)
  const fraction = { minimumFractionDigits: digits, maximumFractionDigits: digits }
  // Given as decimal text, an amount is formatted exactly, also beyond 2^53.
  const amount = /^-?\d+$/.test(String(minorUnits))
    ? (`${minorUnits}e-${digits}` as `${number}`)
    : minorToMajorAmount(minorUnits, currency, digits)
  if (currency && /^[a-z]{3}$/i.test(currency)) {
    return new Intl.NumberFormat(undefined, { ...fraction, style: 'currency', currency }).format(amount)
  }
  const plain = new Intl.NumberFormat(undefined, fraction).format(amount)
  return currency ? `${plain} ${currency}` : plain
}

/** 1250 basis points read "-12.5%". */
export const formatPercentOff = (basisPoints: number) => `-${Number((basisPoints / 100).toFixed(2))}%`

/** For display only: exact amounts stay in micros. */
export const formatCreditMicros = (micros?: Given<Int64>, locale?: string) =>
  (Number(micros ?? 0) / MICROS_PER_CREDIT).toLocaleString(locale, { maximumFractionDigits: 2 })

export function creditMicrosToInput(micros: Int64 | bigint): string {
  const exact = BigInt(micros)
  const digits = String(exact < 0n ? 0n : exact).padStart(CREDIT_DIGITS + 1, '0')
  const fraction = digits.slice(-CREDIT_DIGITS).replace(/0+$/, '')
  return digits.slice(0, -CREDIT_DIGITS) + (fraction && `.${fraction}`)
}

/** Throws on anything but a plain decimal number that the server can store. */
export function creditInputToMicros(value: string): string {
  const [, whole, fraction = ''] = /^(\d+)(?:\.(\d{1,6}))?$/.exec(value) ?? []
  if (!whole) throw new Error('invalid Credit amount')
  const micros = BigInt(whole + fraction.padEnd(CREDIT_DIGITS, '0'))
  if (micros > MAX_INT64) throw new Error('Credit amount exceeds int64')
  return String(micros)
}

export const toBillingSettingsInput = (
  overageEnabled: boolean,
  capCredits: string,
  expectedRevision: string,
): BillingSettingsInput => ({
  expected_revision: expectedRevision,
  overage_enabled: overageEnabled,
  overage_cap_credit_micros: creditInputToMicros(capCredits),
})

export const billingSettingsChanged = (
  settings: Given<Partial<BillingSettings>>,
  overageEnabled: boolean,
  capCredits: string,
) =>
  (settings?.overage_enabled ?? false) !== overageEnabled ||
  String(settings?.overage_cap_credit_micros ?? '0') !== creditInputToMicros(capCredits)

/** Checks the address of a payment page or an invoice before the user is sent to it: only https will do. */
export function safeHttpsUrl(rawUrl: unknown): string | null {
  const url = typeof rawUrl === 'string' ? safeHttpUrl(rawUrl.trim()) : undefined
  return url?.startsWith('https:') ? url : null
}

/** The segments of one bar in whole percents. Only `overage` draws past the quota. */
export function sandboxMeterSegments(used?: Given<number>, quota?: Given<number>, overage?: Given<number>) {
  const atLeastZero = (figure: Given<number>) => Math.max(0, figure || 0)
  const span = atLeastZero(quota) + atLeastZero(overage)
  if (span === 0) return { used: atLeastZero(used) > 0 ? 100 : 0, overage: 0 }
  return {
    used: Math.round((Math.min(atLeastZero(used), atLeastZero(quota)) / span) * 100),
    overage: Math.round((atLeastZero(overage) / span) * 100),
  }
}
