/*
 * Checks each rule by its catalog key: an empty value is judged by `required` alone, and a pattern
 * that JavaScript can't parse accepts any value.
 */
import { expect, it } from 'vitest'
import { credentialProblem } from './connector-credentials'

it.each([
  [{ required: true }, '', 'connectors.validation.fieldRequired'],
  [{ pattern: '^k_' }, '', undefined],
  [{ pattern: '^k_' }, 'x_k_', 'connectors.validation.fieldInvalid'],
  [{ pattern: 'k_' }, 'x_k_', undefined],
  [{ pattern: '(?P<other>dialect)' }, 'anything', undefined],
])('checks %o against "%s"', (field, value, problem) => {
  expect(credentialProblem(field, value)).toBe(problem)
})
