/*
 * Turns a stored address into the lines to show. `formatPostalAddressLines` trims the parts,
 * resolves the country code to a long and a short name, and compares both with city and region, so
 * that no name is repeated. A code without a name is shown itself, in capitals. Empty lines are
 * removed last.
 */
import { trimmedText } from './records'

export interface PostalAddress {
  line1?: string
  line2?: string
  city?: string
  region?: string
  postal_code?: string
  country_code?: string
}

export const isCountryCode = (code: string) => /^[A-Z]{2}$/.test(code)

function regionName(code: string, language: string, style: 'long' | 'short'): string {
  if (!isCountryCode(code)) return ''
  try {
    // With `fallback: 'none'` an unknown code gives undefined instead of the code itself, so that
    // callers can tell that there is no name.
    return new Intl.DisplayNames([language, 'en'], { type: 'region', style, fallback: 'none' }).of(code) ?? ''
  } catch {
    // A language tag that Intl refuses: the caller shows the code.
    return ''
  }
}

export function resolveCountryDisplayName(countryCode: string | undefined, language = 'en'): string {
  const code = trimmedText(countryCode).toUpperCase()
  return regionName(code, language, 'long') || code
}

const resolveCountryShortDisplayName = (countryCode: string | undefined, language: string) =>
  regionName(trimmedText(countryCode).toUpperCase(), language, 'short')

/**
 * Two empty texts don't count as the same name, or an address without city and country would pass
 * for a city-state.
 */
const isSameName = (one: string, other: string) => !!one && one.toLowerCase() === other.toLowerCase()
const joined = (separator: string, ...parts: string[]) => parts.filter(Boolean).join(separator)

export function formatPostalAddressLines(address: PostalAddress | null | undefined, language = 'en') {
  if (!address) return []
  const street = [trimmedText(address.line1), trimmedText(address.line2)]
  const city = trimmedText(address.city)
  const postalCode = trimmedText(address.postal_code)
  const region = isSameName(trimmedText(address.region), city) ? '' : trimmedText(address.region)
  const country = resolveCountryDisplayName(address.country_code, language)
  // Needed where the long name says more than the city does: "Hong Kong" equals only the short
  // name of HK.
  const shortCountry = resolveCountryShortDisplayName(address.country_code, language)
  const namesCountry = (name: string) => isSameName(name, country) || isSameName(name, shortCountry)

  // A city-state is named once: "Singapore 018956".
  const place =
    namesCountry(city) && (!region || namesCountry(region))
      ? [joined(' ', isSameName(city, shortCountry) ? shortCountry : country, postalCode)]
      : [joined(', ', city, joined(' ', region, postalCode)), country]
  return [...street, ...place].filter(Boolean)
}
