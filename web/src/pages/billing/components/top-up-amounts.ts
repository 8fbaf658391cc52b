/** The amounts that a top-up offers and accepts. */
import {
  centsOf,
  currencyMinorUnitDigits,
  currencyMinorUnitFactor,
  minorToMajorAmount,
} from '@/composables/api/billing/billing-formatters'
import type { PaymentProviderOption } from '@/composables/api/billing/payment-types'
import type { PaySelection } from '@/components/payment/pay-sheet-types'
import { equalsIgnoringCase } from '@/components/payment/payment-instruments'

/** The payment option whose limits apply to the selection. */
export function governingOption(selection: PaySelection | null, providers: PaymentProviderOption[]) {
  if (!selection) return providers[0]
  if (selection.kind === 'provider') return selection.provider
  // A saved instrument is matched by code first, then by type in any letter case, then by the
  // default top-up option, then by position. A missing code or type skips its step, as undefined
  // would otherwise equal an option that lacks the field too.
  const { provider_code: code, provider_type: type } = selection.instrument
  return (
    providers.find((option) => code && option.provider_code === code) ??
    providers.find((option) => type && equalsIgnoringCase(option.provider_type, type)) ??
    providers.find((option) => option.is_default_topup) ??
    providers[0]
  )
}

/** The smallest and the largest amount, in minor units. */
export function limitsOf(option: PaymentProviderOption | undefined) {
  // A maximum that is not above zero means no upper limit. The minimum is raised to at least 1, so
  // an amount of zero stays below it.
  const max = centsOf(option?.max_amount_cents)
  return { min: Math.max(1, centsOf(option?.min_amount_cents)), max: max > 0 ? max : undefined }
}

function presetLabel(major: number, currency: string): string {
  // Intl throws a RangeError for a currency code that is not three letters, so such a code is
  // printed as plain text.
  if (!/^[a-z]{3}$/i.test(currency)) return `${currency} ${major}`
  const digits = Number.isInteger(major) ? 0 : currencyMinorUnitDigits(currency)
  return major.toLocaleString(undefined, {
    style: 'currency',
    currency,
    currencyDisplay: 'narrowSymbol',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  })
}

/**
 * With 100 minor units to the major one, the usual presets are 500, 1000, 2000 and 5000. A minimum
 * of 1000 drops the first; a minimum of 10000 drops all four, so its multiples 10000, 20000, 50000
 * and 100000 are offered, again only up to the maximum.
 */
export function topUpPresets(currency: string, option: PaymentProviderOption | undefined) {
  const { min, max = Infinity } = limitsOf(option)
  const unit = currencyMinorUnitDigits(currency) === 0 ? 100 : currencyMinorUnitFactor(currency)
  const within = (amounts: number[]) => amounts.filter((minor) => minor >= min && minor <= max)
  const usual = within([5, 10, 20, 50].map((count) => count * unit))
  return (usual.length > 0 ? usual : within([1, 2, 5, 10].map((count) => count * min))).map((minor) => {
    const major = minorToMajorAmount(minor, currency)
    return { minor, major, label: presetLabel(major, currency) }
  })
}
