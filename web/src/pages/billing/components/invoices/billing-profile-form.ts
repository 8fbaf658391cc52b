/** Converts between a stored billing profile and the form that edits it. */
import {
  COMMON_BILLING_COUNTRY_CODES,
  COMMON_BILLING_TAX_TYPES,
} from '@/composables/api/billing-invoice-helpers'
import type { BillingProfile } from '@/composables/api/billing/invoice-types'
import { pastedEmail } from '@/utils/pasted-text'
import { isCountryCode } from '@/utils/postal-address'
import { isSameJson, trimmedText } from '@/utils/records'

export const NONE = 'NONE'
export const CUSTOM = 'CUSTOM'
/**
 * A rough shape check: something, an @, and a domain with a dot, without spaces. 'a@b' fails for
 * want of the dot.
 */
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

export type ProfileForm = ReturnType<typeof formOf>
export type CheckedField = 'email' | 'country'

/**
 * The comparison ignores case, and a type that is not in the common list is shown as 'OTHER'.
 */
function taxChoiceOf(storedType: string): string {
  const type = storedType.toUpperCase()
  if (!type) return NONE
  return COMMON_BILLING_TAX_TYPES.includes(type) ? type : 'OTHER'
}

export function formOf(profile: Partial<BillingProfile> | null | undefined) {
  // Kept in the form beside the visible choice, so that taxTypeOf can tell an untouched choice
  // from a new one.
  const storedTaxType = trimmedText(profile?.tax_type)
  const country = trimmedText(profile?.country_code).toUpperCase()
  // A country outside the common list moves to the free text field: 'se' gives countryChoice
  // CUSTOM and customCountry 'SE'. An empty country is not custom and becomes NONE.
  const isCustom = !!country && !COMMON_BILLING_COUNTRY_CODES.includes(country)
  return {
    legal_name: profile?.legal_name ?? '',
    billing_email: profile?.billing_email ?? '',
    tax_id: profile?.tax_id ?? '',
    address_line1: profile?.address_line1 ?? '',
    address_line2: profile?.address_line2 ?? '',
    city: profile?.city ?? '',
    region: profile?.region ?? '',
    postal_code: profile?.postal_code ?? '',
    storedTaxType,
    taxChoice: taxChoiceOf(storedTaxType),
    countryChoice: isCustom ? CUSTOM : country || NONE,
    customCountry: isCustom ? country : '',
  }
}

function countryOf({ countryChoice, customCountry }: ProfileForm): string {
  // The typed text counts only while CUSTOM is chosen, so text left over from an earlier choice is
  // not sent.
  if (countryChoice === CUSTOM) return customCountry.trim().toUpperCase()
  return countryChoice === NONE ? '' : countryChoice
}

/** A stored type that the form can only show as "Other" survives until another one is chosen. */
function taxTypeOf({ taxChoice, storedTaxType, tax_id }: ProfileForm): string {
  // A tax id is not sent without a type: id ' 1 ' with NONE gives 'OTHER', a blank id gives an
  // empty type.
  if (taxChoice === NONE) return tax_id.trim() ? 'OTHER' : ''
  // A stored 'ABN' shows as 'OTHER'. While the choice is still 'OTHER', 'ABN' is sent back;
  // choosing 'GST' sends 'GST'.
  return taxChoice === taxChoiceOf(storedTaxType) ? storedTaxType : taxChoice
}

/**
 * Returns the first fault, email before country. An empty email passes, and a country is checked
 * only when it was typed by hand.
 */
export function firstInvalidField(form: ProfileForm): CheckedField | undefined {
  const email = pastedEmail(form.billing_email)
  if (email && !EMAIL.test(email)) return 'email'
  return form.countryChoice === CUSTOM && !isCountryCode(countryOf(form)) ? 'country' : undefined
}

export const profileOf = (form: ProfileForm): BillingProfile => ({
  legal_name: form.legal_name.trim(),
  billing_email: pastedEmail(form.billing_email),
  tax_type: taxTypeOf(form),
  tax_id: form.tax_id.trim(),
  country_code: countryOf(form),
  address_line1: form.address_line1.trim(),
  address_line2: form.address_line2.trim(),
  city: form.city.trim(),
  region: form.region.trim(),
  postal_code: form.postal_code.trim(),
})

type StoredProfile = Partial<BillingProfile> | null | undefined

/**
 * Both sides take the same path through the form, so null, a missing field, an empty string and
 * extra spaces do not count as differences.
 */
export const isSameProfile = (one: StoredProfile, other: StoredProfile) =>
  isSameJson(profileOf(formOf(one)), profileOf(formOf(other)))
