import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { h } from 'vue'
import { AddIcon } from './index'

it.each([
  [{}, '1.75'],
  [{ strokeWidth: 3 }, '3'],
  [{ 'stroke-width': 3 }, '3'],
])('draws the finer line unless the caller sets one: %o', (attributes, width) => {
  const icon = mount({ render: () => h(AddIcon, { ...attributes, class: 'size-4' }) })
  expect(icon.attributes('stroke-width')).toBe(width)
  expect(icon.classes()).toContain('size-4')
})
