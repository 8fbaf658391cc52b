/*
 * Checks what buttons and counters put into the DOM when they load, are disabled or get caller
 * classes. The tests read attributes and data markers, because styles such as
 * `disabled:not-data-loading:opacity-40` depend on them.
 */
import { mount } from '@vue/test-utils'
import { describe, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { BadgeCount, Button, TextButton } from './index'

describe('Button', () => {
  it('is disabled and busy while it loads, and keeps its name', () => {
    const button = mount(Button, { props: { loading: true }, slots: { default: 'Save' } })
    expect(button.attributes()).toMatchObject({ disabled: '', 'aria-busy': 'true', 'data-loading': '' })
    expect(button.find('[data-button-spinner]').exists()).toBe(true)
    expect(button.text()).toBe('Save')
  })

  // The wrapper marked `data-button-leading-spinner` is expected in leading mode even when idle;
  // only the spinner inside comes and goes. Manual mode draws neither, even while loading.
  it.each([
    ['leading', true, 1],
    ['leading', false, 0],
    ['manual', true, 0],
  ] as const)('draws its spinner by mode: %s, loading %s', (loadingMode, loading, spinners) => {
    const button = mount(Button, { props: { loading, loadingMode }, slots: { default: 'Save' } })
    expect(button.findAll('[data-slot=spinner]')).toHaveLength(spinners)
    expect(button.find('[data-button-leading-spinner]').exists()).toBe(loadingMode === 'leading')
  })

  it('keeps the focus while it works, and does nothing meanwhile', async () => {
    const press = vi.fn()
    // The button has to be attached to the document, since a detached element cannot take the
    // focus.
    const button = mount(Button, { attachTo: document.body, attrs: { onClick: press } })
    button.element.focus()
    await button.setProps({ loading: true })
    button.element.click()
    expect(press).not.toHaveBeenCalled()
    // While focused, the button is marked with `aria-disabled` only, as the native attribute could
    // cost it the focus. The click must then be stopped by the component.
    expect(button.attributes('disabled')).toBeUndefined()
    expect(button.attributes('aria-disabled')).toBe('true')

    // Once the focus has left, the native attribute takes over, after one more render.
    button.element.blur()
    await nextTick()
    expect(button.attributes('disabled')).toBe('')
    await button.setProps({ loading: false })
    button.element.click()
    // The count covers the whole test, so the click made during loading must not arrive late
    // either.
    expect(press).toHaveBeenCalledOnce()
  })

  it('never disables what is not a button of the platform', () => {
    // `disabled` means nothing on an anchor, whether it comes from `as` or from the slot through
    // `asChild`.
    const link = mount(Button, { props: { as: 'a', disabled: true }, attrs: { href: '#' } })
    expect(link.attributes('disabled')).toBeUndefined()
    const child = mount(Button, {
      props: { asChild: true, disabled: true },
      slots: { default: '<a href="#">Open</a>' },
    })
    expect(child.element.tagName).toBe('A')
    expect(child.attributes()).toMatchObject({ 'data-button': '', 'data-slot': 'button' })
    expect(child.attributes('disabled')).toBeUndefined()
  })

  it('names variant, tone and size on its root only when they count', () => {
    const plain = mount(Button, { props: { tone: 'muted' } })
    expect(plain.attributes('data-variant')).toBe('default')
    expect(plain.attributes('data-tone')).toBeUndefined()
    expect(plain.attributes('data-size')).toBeUndefined()
    const ghost = mount(Button, { props: { tone: 'muted', variant: 'ghost', size: 'sm' } })
    expect(ghost.attributes()).toMatchObject({ 'data-tone': 'muted', 'data-size': 'sm' })
  })

  it('lets the caller class win', () => {
    // `h-7` has to push out `h-9` of the default size, and `text-label` the base `text-control`.
    // With both present, stylesheet order would decide.
    const button = mount(Button, { props: { class: 'h-7 text-label' } })
    expect(button.classes()).toEqual(expect.arrayContaining(['h-7', 'text-label']))
    expect(button.classes()).not.toContain('h-9')
    expect(button.classes()).not.toContain('text-control')
  })
})

it('marks a text button as such, and as a button', () => {
  const button = mount(TextButton, { attrs: { disabled: true } })
  expect(button.attributes()).toMatchObject({
    'data-slot': 'text-button',
    'data-button': '',
    'data-variant': 'ghost',
    disabled: '',
  })
})

// The limit itself is still shown in full: 99 stays 99 and 100 becomes 99+. Without `max` the
// limit is 99.
it.each([
  [0, undefined, '0'],
  [99, undefined, '99'],
  [100, undefined, '99+'],
  [12, 9, '9+'],
])('counts %i with limit %s as %s', (count, max, text) => {
  expect(mount(BadgeCount, { props: { count, max } }).text()).toBe(text)
})
