import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import * as dialogs from './index'

enableAutoUnmount(afterEach)
afterEach(() => vi.restoreAllMocks())

const card = () => document.querySelector<HTMLElement>('[role=dialog]')
const named = (label: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('[role=dialog] button')].find(
    (button) => (button.getAttribute('aria-label') ?? button.textContent)?.trim() === label,
  )

async function open(content: string, props = {}) {
  const wrapper = mount(
    {
      components: { ...dialogs },
      template: `<Dialog default-open>${content}</Dialog>`,
      props: Object.keys(props),
    },
    { props, attachTo: document.body },
  )
  await nextTick()
  await nextTick()
  return wrapper
}

describe('DialogPanel', () => {
  it.each([
    ['', 'sm:max-w-2xl', true],
    ['view-swap', 'sm:max-w-xl', false],
    ['view-swap show-close-button', 'sm:max-w-xl', true],
    ['width="lg" class="sm:max-w-md"', 'sm:max-w-md', true],
  ])('with %j is %s wide, corner button %s', async (attributes, width, hasClose) => {
    await open(`<DialogPanel ${attributes}><DialogTitle>T</DialogTitle></DialogPanel>`)
    expect([...card()!.classList].filter((name) => name.startsWith('sm:max-w'))).toEqual([width])
    expect(Boolean(named('Close'))).toBe(hasClose)
  })
})

it('names a description only when there is one', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const content = (part: string) => `<DialogContent><DialogTitle>T</DialogTitle>${part}</DialogContent>`
  const plain = await open(content(''))
  expect(card()!.hasAttribute('aria-describedby')).toBe(false)
  plain.unmount()
  await open(content('<DialogDescription>Why</DialogDescription>'))
  const id = card()!.getAttribute('aria-describedby')!
  expect(document.getElementById(id)!.textContent).toBe('Why')
  expect(warn).not.toHaveBeenCalled()
})

it('stays open when Escape only drops a half-composed word', async () => {
  const dialog = await open('<DialogContent><DialogTitle>T</DialogTitle></DialogContent>')
  const escape = async (isComposing: boolean) => {
    card()!.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', isComposing, bubbles: true, cancelable: true }),
    )
    await nextTick()
    return card()?.getAttribute('data-state') ?? 'closed'
  }
  expect(await escape(true)).toBe('open')
  expect(await escape(false)).toBe('closed')
  dialog.unmount()
})

it.each([
  ['centered', []],
  ['show-back', []],
  ['centered show-back', ['Back']],
])('offers the way back only in a centred header: %s', async (attributes, backs) => {
  await open(`<DialogPanel view-swap><DialogViewHeader ${attributes}>T</DialogViewHeader></DialogPanel>`)
  expect(['Back'].filter((label) => named(label))).toEqual(backs)
})

describe('ConfirmDeleteDialog', () => {
  const props = { open: true, title: 'Delete?', cancelLabel: 'Keep', confirmLabel: 'Delete' }

  it('stays open on confirm, and can still be left while it works', async () => {
    const dialog = mount(dialogs.ConfirmDeleteDialog, { props, attachTo: document.body })
    await nextTick()
    named('Delete')!.click()
    expect(dialog.emitted()).toEqual({ confirm: [[]] })
    expect(card()!.querySelector('[data-slot=dialog-description]')).toBeNull()

    await dialog.setProps({ loading: true })
    // "Keep" has the focus, so it is only marked as disabled.
    expect([named('Keep')!.getAttribute('aria-disabled'), named('Delete')!.disabled]).toEqual(['true', true])
    named('Close')!.click()
    expect(dialog.emitted('update:open')).toEqual([[false]])
  })
})

describe('FormDialogShell', () => {
  const props = { open: true, title: 'New', cancelText: 'Cancel', submitText: 'Create' }
  const submit = () => {
    const event = new Event('submit', { cancelable: true })
    card()!.querySelector('form')!.dispatchEvent(event)
    return event.defaultPrevented
  }

  it('submits to its caller, never to the page, and not while it may not', async () => {
    const dialog = mount(dialogs.FormDialogShell, { props, attachTo: document.body })
    await nextTick()
    expect(submit()).toBe(true)
    expect(dialog.emitted('submit')).toHaveLength(1)
    for (const blocked of [{ submitDisabled: true }, { submitDisabled: false, loading: true }]) {
      await dialog.setProps(blocked)
      expect(submit()).toBe(true)
    }
    expect(dialog.emitted('submit')).toHaveLength(1)
    expect(dialog.emitted('update:open')).toBeUndefined()
  })
})

it.each([
  [0, 100, [false, false]],
  [0, 101, [false, false]],
  [0, 102, [false, true]],
  [2, 102, [true, false]],
])('fades at scroll %i of content %i: %j', async (scrollTop, scrollHeight, fades) => {
  const element = document.createElement('div')
  Object.defineProperties(element, { scrollHeight: { value: scrollHeight }, clientHeight: { value: 100 } })
  element.scrollTop = scrollTop
  let result: ReturnType<typeof dialogs.useScrollFade>
  mount({ setup: () => ((result = dialogs.useScrollFade(() => element)), () => null) })
  await nextTick()
  expect([result!.fadeTop.value, result!.fadeBottom.value]).toEqual(fades)
})
