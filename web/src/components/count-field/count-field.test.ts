/*
 * Types texts into the count field and checks both the number its parent receives and the text
 * left in the input.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import CountField from './index.vue'

it.for([
  ['200000', 200_000],
  ['200.000', 200_000],
  ['1,048,576', 1_048_576],
  ['0,5', NaN],
  ['128k', NaN],
  ['-3', NaN],
  [' ', ''],
] as const)('reads "%s" as %s, and leaves it as it is typed', async ([typed, count]) => {
  const field = mount(CountField, {
    props: {
      modelValue: 5,
      'onUpdate:modelValue': (modelValue: number | '') => field.setProps({ modelValue }),
    },
  })
  // The parent's new value comes back after each character, which must not reformat a half-typed
  // text.
  for (let end = 1; end <= typed.length; end++) await field.get('input').setValue(typed.slice(0, end))
  expect(field.props('modelValue')).toBe(count)
  expect(field.get('input').element.value).toBe(typed)
})
