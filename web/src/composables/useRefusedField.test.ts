/*
 * Checks which server failures useRefusedField takes for display at a field, and when their text
 * goes away again. The composable runs in a bare effect scope, without a component.
 */
import { beforeAll, expect, it } from 'vitest'
import { effectScope, ref } from 'vue'
import { loadLocaleMessages } from '@/i18n/catalogs'
import { useRefusedField } from './useRefusedField'

const labels = { base_url: 'Base URL' }
const refusal = (field: string) => ({ status: 422, code: 'request.field_invalid', args: { field } })

beforeAll(() => loadLocaleMessages('en'))

// Two shapes of refusal lead to the same text, and the field counts as `base_url` with or without
// the `config.` prefix.
it.each([
  [refusal('config.base_url'), 'Base URL is invalid.'],
  [{ status: 400, code: 'INVALID_ARGUMENT', args: { field: 'base_url' } }, 'Base URL is invalid.'],
])('says at the field what the server refuses, until the value changes', (failure, text) => {
  const value = ref('one')
  const { take, problemOf } = effectScope().run(() => useRefusedField(() => value.value))!
  expect(take(failure, labels)).toBe(true)
  expect(problemOf('base_url')).toContain(text)
  expect(problemOf('name')).toBe('')
  value.value = 'other'
  expect(problemOf('base_url')).toBe('')
})

it('leaves every failure to the caller that nobody would see at a field', () => {
  const scope = effectScope()
  const { take } = scope.run(() => useRefusedField(() => ''))!
  // `region` has no label, and a plain 500 names no field.
  expect([take(refusal('region'), labels), take({ status: 500 }, labels)]).toEqual([false, false])
  // After the scope has ended, even a labelled field is turned down.
  scope.stop()
  expect(take(refusal('base_url'), labels)).toBe(false)
})
