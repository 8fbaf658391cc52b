import { mount } from '@vue/test-utils'
import { beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { createI18n } from 'vue-i18n'
import TimezoneSelect, { emptyTimezoneValue } from '@/components/timezone-select/index.vue'
import SearchableSelectPopover from './index.vue'
import { buildSelectRows, type SearchableSelectOption } from './select-rows'

const i18n = createI18n({
  legacy: false,
  locale: 'en',
  messages: {
    en: { common: { unavailableOption: 'Unavailable' }, bots: { timezoneInherited: 'Follow owner' } },
  },
  missingWarn: false,
  fallbackWarn: false,
})
const options: SearchableSelectOption[] = [
  { value: '1', label: 'Atlas', group: 'a' },
  { value: '2', label: 'Quay', group: 'b', groupLabel: 'South', keywords: ['Pier'] },
  { value: '3', label: 'Berth', group: 'a', description: 'GMT+9' },
  { value: '4', label: 'Alone' },
]

// A list draws only the rows that its height has room for.
beforeEach(() => void vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(300))

const shownRows = (search: string, withHeaders = true) =>
  buildSelectRows(options, search, withHeaders).map((row) =>
    row.type === 'header' ? row.group.label : `${row.posinset} ${row.option.label}`,
  )

it('groups what a search leaves', () => {
  expect(shownRows('  ')).toEqual(['a', '1 Atlas', '2 Berth', 'South', '3 Quay', '4 Alone'])
  expect(shownRows(' PIER ', false)).toEqual(['1 Quay'])
  expect(shownRows('gmt+9')).toEqual(['a', '1 Berth'])
})

const UUID = '0b6cbd1c-90cf-4b1e-8c3a-4b7f0a4f1e2d'
it.each([
  ['3', options, 'Berth'],
  ['gone', options, 'Unavailable'],
  ['soon', [], 'soon'],
  [UUID, [], 'Unavailable'],
  ['', options, 'Choose'],
])('shows "%s" as $2', (modelValue, given, text) => {
  const trigger = mount(SearchableSelectPopover, {
    props: { modelValue, options: given, placeholder: 'Choose' },
    global: { plugins: [i18n] },
  }).get('button')
  expect(trigger.text()).toBe(text)
  expect('placeholder' in (trigger.element as HTMLElement).dataset).toBe(modelValue === '')
})

/** Opens the select, searches, and chooses with the keyboard. */
async function choose(trigger: HTMLElement, search: string) {
  trigger.click()
  await vi.waitFor(() => expect(document.querySelector('[role=listbox]')).not.toBeNull())
  const field = document.querySelector<HTMLInputElement>('input[role=combobox]')!
  field.value = search
  field.dispatchEvent(new Event('input'))
  await vi.waitFor(() => expect(document.querySelector('[role=option]')).not.toBeNull())
  for (const key of ['ArrowDown', 'Enter']) {
    field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    await nextTick()
  }
}

it.each([
  ['Asia/Kolkata', 'gmt+5:45', 'Asia/Kat'],
  ['', 'utc', 'UTC'],
  ['UTC', 'follow', emptyTimezoneValue],
])('goes from zone "%s" by "%s" to %s', async (modelValue, search, expected) => {
  const wrapper = mount(TimezoneSelect, {
    props: { modelValue, allowEmpty: true },
    global: { plugins: [i18n] },
    attachTo: document.body,
  })
  expect(wrapper.get('button').text()).toBe(modelValue)
  await choose(wrapper.get('button').element, search)
  expect(wrapper.emitted('update:modelValue')).toEqual([[expect.stringContaining(expected)]])
  wrapper.unmount()
})
