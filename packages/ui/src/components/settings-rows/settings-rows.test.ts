/*
 * Checks the rows and tiles of settings pages through the DOM they render: names and explanations
 * for assistive technology, what stays in a closed row, and how the state of a row changes its
 * button. The expected values are read from attributes, texts and emitted events.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { Input } from '../inputs'
import { SegmentedControl, Switch } from '../selection'
import * as rows from './index'

const components = { ...rows, Input, SegmentedControl, Switch }

it('names the form controls of a row that have no name of their own', async () => {
  const row = mount(
    {
      components,
      props: { more: Boolean },
      template: `<SettingsRow label="Theme" description="On this device">
        <SegmentedControl :items="[{ value: 'dark' }]" /><Switch v-if="more" />
        <Input aria-label="Accent" /><label for="size">Size</label><Input id="size" /><button>Reset</button>
      </SettingsRow>`,
    },
    { attachTo: document.body },
  )
  // The switch appears only now, so it has a name only if naming runs again after an update and
  // not just on mounting.
  await row.setProps({ more: true })
  const names = row
    .findAll('[role=radiogroup], [role=radio], [role=switch], input, button')
    .map((control) => {
      const id = control.attributes('aria-labelledby')
      return id && row.get(`[id="${id}"]`).text()
    })
  // In page order: the radio group and the switch take the row's label, while the radio, the input
  // with its own `aria-label`, the input with a `<label>` and the button are left without it.
  expect(names).toEqual(['Theme', undefined, 'Theme', undefined, undefined, undefined])
  const description = row.get('[role=switch]').attributes('aria-describedby')
  expect(row.get(`[id="${description}"]`).text()).toBe('On this device')
  // "Reset" doesn't contain "Theme", so the button keeps its own name and is explained by the
  // label.
  const explanation = row.findAll('button').at(-1)!.attributes('aria-describedby')
  expect(row.get(`[id="${explanation}"]`).text()).toBe('Theme')
  row.unmount()
})

it('keeps the body of a closed row, out of reach', async () => {
  const onOpen = vi.fn()
  const row = mount(rows.ExpandableSettingsRow, {
    props: { label: 'GitHub', 'onUpdate:open': onOpen },
    slots: { expanded: '<input>', trailing: '<b>Connected</b>' },
  })
  const header = row.get('button')
  const body = row.get(`[id="${header.attributes('aria-controls')}"]`)
  await row.get('input').setValue('token')
  expect([header.attributes('aria-expanded'), body.attributes('inert')]).toEqual(['false', ''])

  // A click on the trailing content has to open the row as well, not only one on the header.
  await row.get('b').trigger('click')
  expect(onOpen).toHaveBeenLastCalledWith(true)
  expect([header.attributes('aria-expanded'), body.attributes('inert')]).toEqual(['true', undefined])
  await header.trigger('click')
  // The text typed before opening survives both changes, which shows that the body is hidden and
  // not rendered anew.
  expect(row.get('input').element.value).toBe('token')
})

it.each([
  [{}, { clicks: 1, gear: true, dimmed: false }],
  [{ disabled: true }, { clicks: 0, gear: true, dimmed: true }],
  [{ readonly: true }, { clicks: 0, gear: false, dimmed: false }],
])('lists a model that is %j', async (state, expected) => {
  const row = mount(rows.ModelListRow, { props: { label: 'Sonnet', ...state }, attachTo: document.body })
  const button = row.get('button')
  // A native click on a disabled button fires no event, so the count shows what a user would
  // cause.
  button.element.click()
  await nextTick()
  // The opacity class has an effect only on a disabled button, so both must hold to count as
  // dimmed. A readonly row ignores clicks yet must not look dimmed.
  expect({
    clicks: row.emitted('click')?.length ?? 0,
    gear: row.find('svg').exists(),
    dimmed: button.element.disabled && button.classes().some((name) => name.startsWith('disabled:opacity')),
  }).toEqual(expected)
  row.unmount()
})

it('shows the state of a being, not of the tile that adds one', () => {
  const tile = (variant: 'entity' | 'add') =>
    mount(rows.PersonaTile, { props: { name: 'Mira', variant }, slots: { status: 'Busy' } }).text()
  // The status stands before the name in the DOM, hence "BusyMira"; the tile that adds one drops
  // the status slot.
  expect([tile('entity'), tile('add')]).toEqual(['BusyMira', 'Mira'])
})
