/*
 * Mounts the pagination bar with English texts and checks its two modes, numbered pages and cursor
 * pages, and what it emits when the page size changes.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { createI18n } from 'vue-i18n'
import billing from '@/i18n/locales/en/billing.json'
import TablePaginationBar from './index.vue'

const i18n = createI18n({ legacy: false, locale: 'en', messages: { en: { billing } } })
const show = (props: InstanceType<typeof TablePaginationBar>['$props']) =>
  mount(TablePaginationBar, { props, global: { plugins: [i18n] } })

// An undefined summary means that none may be drawn: 7 rows at size 10 need no bar, while 11 rows
// at size 20 fit one page too but keep theirs. Page 8 of 15 lists the first, the last and its
// direct neighbours.
it.each([
  [{ total: 7, pageSize: 10 }, undefined, []],
  [{ total: 11, pageSize: 10 }, '1-10 of 11', ['1', '2']],
  [{ total: 11, pageSize: 20 }, '1-11 of 11', []],
  [{ total: 0, pageSize: 10, page: 3 }, '0-0 of 0', []],
  [{ total: 150, pageSize: 10, page: 8 }, '71-80 of 150', ['1', '7', '8', '9', '15']],
])('shows %o as %s with the pages %o', (props, summary, pages) => {
  const bar = show(props)
  // `get` throws when nothing matches, so existence is asked first and a missing summary compares
  // as false.
  expect(bar.find('[data-pagination-summary]').exists() && bar.get('[data-pagination-summary]').text()).toBe(
    summary ?? false,
  )
  expect(bar.findAll('[data-slot=pagination-item]').map((page) => page.text())).toEqual(pages)
  expect(bar.findAll('[aria-current=page]')).toHaveLength(pages.length > 0 ? 1 : 0)
})

// The flag beside each button name tells whether it is disabled. A button that is not drawn is
// missing from the list, as "first" is without a previous page.
it.each([
  [{ itemCount: 8, pageSize: 10 }, false, []],
  [{ itemCount: 8, pageSize: 20 }, true, []],
  [
    { itemCount: 10, pageSize: 10, hasMore: true },
    true,
    [
      ['prev', true],
      ['next', false],
    ],
  ],
  [
    { itemCount: 3, pageSize: 10, hasPrev: true },
    true,
    [
      ['first', false],
      ['prev', false],
      ['next', true],
    ],
  ],
])('offers the neighbours of a cursor page %o', (props, isShown, buttons) => {
  const bar = show({ mode: 'cursor', ...props })
  expect(bar.find('[data-table-pagination-bar]').exists()).toBe(isShown)
  const names = ['first', 'prev', 'next']
  const found = names.flatMap((name) =>
    bar.findAll(`[data-cursor-${name}]`).map((button) => [name, 'disabled' in button.attributes()]),
  )
  expect(found).toEqual(buttons)
})

it('goes to the first page with another size', async () => {
  const bar = show({ total: 90, pageSize: 10, page: 3 })
  const select = bar.getComponent({ name: 'SelectRoot' })
  // Choosing the size already in use must emit nothing.
  select.vm.$emit('update:modelValue', '10')
  expect(bar.emitted()).toEqual({})
  select.vm.$emit('update:modelValue', '20')
  expect(bar.emitted()).toEqual({ 'update:pageSize': [[20]], 'update:page': [[1]] })
})
