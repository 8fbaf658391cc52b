/*
 * Mounts the settings layout components from templates and checks what a reader meets: headings, a
 * label tied to its control, and the place kept in a list while a detail is open. The swap tests
 * share one helper that builds a scroller around two views and returns functions to move the focus
 * and change the view. That helper attaches its page to the document, because a detached element
 * can't take the focus. The page is not unmounted, so the cleanup after each test has to remove
 * it.
 */
import { mount } from '@vue/test-utils'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { nextTick, type Component } from 'vue'
import { FormControl, FormField, useForm } from '../fields'
import { Input } from '../inputs'
import * as layout from './index'

// Removing the focused element also gives the focus back to the body, which the last swap test
// relies on.
afterEach(() => {
  document.body.innerHTML = ''
})

it.each<[Component, object, Record<string, string>, number]>([
  [layout.PageShell, {}, {}, 0],
  [layout.PageShell, { description: 'Why' }, {}, 1],
  [layout.PageShell, {}, { actions: 'Add' }, 1],
  [layout.SettingsSection, {}, {}, 0],
  [layout.SettingsSection, { title: 'Keys' }, {}, 1],
  [layout.SectionGroup, { heading: true }, { actions: 'Add' }, 0],
])('shows a heading only for a title, a description or actions', (component, props, slots, headings) => {
  const part = mount(component, { props, slots: { default: 'Body', ...slots } })
  expect(part.findAll('h1, h2')).toHaveLength(headings)
  expect(part.text()).toContain(slots.actions ?? '')
})

describe('FieldStack', () => {
  const components = { ...layout, FormControl, FormField, Input }

  // The label finds its input through `for`, and the input finds its texts through
  // `aria-describedby`. That attribute is a list of ids in reading order, so the help has to come
  // before the message.
  it('ties label, control, help and message of a validated field together', async () => {
    const form = mount({
      components,
      setup: () => useForm({ validationSchema: { name: (value: string) => !!value || 'Missing' } }),
      template: `<FormField v-slot="{ componentField }" name="name"><FieldStack label="Name" help="Short">
        <FormControl><Input v-bind="componentField" /></FormControl></FieldStack></FormField>`,
    })
    const input = form.get('input')
    expect(form.get('label').attributes()).toMatchObject({
      for: input.attributes('id'),
      'data-error': 'false',
    })
    await input.setValue('a')
    await input.setValue('')
    // Validation ends some time after the input event, so this polls instead of waiting for a
    // fixed number of ticks.
    await vi.waitFor(() => expect(form.get('label').attributes('data-error')).toBe('true'))
    const described = input.attributes('aria-describedby')!.split(' ')
    expect(described.map((id) => form.get(`[id="${id}"]`).text())).toEqual(['Short', 'Missing'])
  })

  it('labels only the control that its caller names outside a validated field', () => {
    const field = (attributes: string) =>
      mount({ components, template: `<FieldStack label="Name" ${attributes}><Input /></FieldStack>` })
    expect(field('').get('label').attributes('for')).toBeUndefined()
    expect(field('for="name"').get('label').attributes('for')).toBe('name')
  })
})

describe('SwapTransition', () => {
  // Turning off the stub lets Vue's real transition run. The scroller needs its inline
  // `overflow-y`, since the place memory finds it by the computed style of the parents.
  async function openList() {
    const page = mount(
      {
        components: layout,
        props: { open: { type: Boolean }, direction: { type: String, default: 'forward' } },
        template: `<div style="overflow-y: auto"><SwapTransition :direction="direction">
          <div v-if="open" key="detail"><button>Back</button></div>
          <div v-else key="list"><button>First</button><button>Second</button></div>
        </SwapTransition></div>`,
      },
      { attachTo: document.body, global: { stubs: { transition: false } } },
    )
    await nextTick()
    const scroller = page.element as HTMLElement
    return {
      scroller,
      // This only moves the focus, as the keyboard would; `swap` is what changes the view.
      press: (text: string) =>
        page
          .findAll('button')
          .find((button) => button.text() === text)!
          .element.focus(),
      async swap(open: boolean, direction: string) {
        await page.setProps({ open, direction })
        await nextTick()
      },
    }
  }

  it('brings the reader back to the place in the list, each time', async () => {
    const { scroller, press, swap } = await openList()
    // The second round uses a smaller offset to show that places are used up: a 600 left over from
    // the first round would come back instead of 250.
    for (const offset of [600, 250]) {
      scroller.scrollTop = offset
      press('Second')
      await swap(true, 'forward')
      expect(scroller.scrollTop).toBe(0)
      // The list is gone, but the keyboard goes on inside the view that took its place.
      expect(document.activeElement).toBe(scroller.firstElementChild)

      // The focus must lie in the detail when it leaves, because it is handed on only if the
      // leaving view held it.
      press('Back')
      await swap(false, 'back')
      expect(scroller.scrollTop).toBe(offset)
      expect(document.activeElement?.textContent).toBe('Second')
    }
  })

  it('starts a list at its top when the detail was opened by the address', async () => {
    const { scroller, swap } = await openList()
    // Entering with 'back' stores no place, so the later return finds none and starts at 0. The 80
    // belongs to the detail and must not carry over to the list.
    await swap(true, 'back')
    scroller.scrollTop = 80
    await swap(false, 'back')
    expect(scroller.scrollTop).toBe(0)
    expect(document.activeElement).toBe(document.body)
  })
})
