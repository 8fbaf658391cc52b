/*
 * Checks the round trip from a stored profile through the form and back to what is sent, with
 * edits laid over the form in between, and the order in which faults are reported.
 */
import { expect, it } from 'vitest'
import { firstInvalidField, formOf, profileOf } from './billing-profile-form'

it.each([
  ['keeps a stored type that it shows as "Other"', { tax_type: 'ABN', tax_id: '1' }, {}, 'ABN'],
  ['takes the type that was chosen', { tax_type: 'ABN', tax_id: '1' }, { taxChoice: 'GST' }, 'GST'],
  ['gives a tax id without a type one', {}, { tax_id: ' 1 ' }, 'OTHER'],
  ['clears the type', { tax_type: 'VAT' }, { taxChoice: 'NONE' }, ''],
])('%s', (_name, stored, edits, type) => {
  expect(profileOf({ ...formOf(stored), ...edits }).tax_type).toBe(type)
})

it('sends every field, trimmed, and a country outside the list in capitals', () => {
  const sent = profileOf(formOf({ country_code: 'se', city: ' Lund ' }))
  expect(sent).toMatchObject({ country_code: 'SE', city: 'Lund', legal_name: '' })
  // Guards against a dropped field: cleared ones must still be sent, as empty strings.
  expect(Object.keys(sent)).toHaveLength(10)
})

// The second row has two faults, and the email is reported first.
it.each([
  [{ billing_email: ' a@b.co ' }, undefined],
  [{ billing_email: 'a@b', country_code: 'S' }, 'email'],
  [{ country_code: 'S1' }, 'country'],
  [{}, undefined],
])('finds the first fault of %j', (stored, field) => {
  expect(firstInvalidField(formOf(stored))).toBe(field)
})
