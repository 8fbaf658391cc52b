/*
 * Checks that a city-state is named once, that a region equal to its city is left out, that a code
 * not made of two letters is shown in capitals, and that the country's name follows the language.
 */
import { expect, it } from 'vitest'
import { formatPostalAddressLines } from './postal-address'

it.each([
  [
    { line1: ' 1 Quay ', city: 'singapore', region: 'Singapore', postal_code: '049999', country_code: 'sg' },
    ['1 Quay', 'Singapore 049999'],
  ],
  [{ city: 'Hong Kong', country_code: 'HK' }, ['Hong Kong']],
  [
    { city: 'Austin', region: 'TX', postal_code: '78701', country_code: 'US' },
    ['Austin, TX 78701', 'United States'],
  ],
  [{ city: 'Berlin', region: 'BERLIN', country_code: 'deu' }, ['Berlin', 'DEU']],
  [{}, []],
])('writes %j', (address, lines) => {
  expect(formatPostalAddressLines(address)).toEqual(lines)
})

it('names the country in the given language', () => {
  expect(formatPostalAddressLines({ country_code: 'JP' }, 'ja')).toEqual(['日本'])
})
