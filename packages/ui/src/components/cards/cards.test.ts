import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { ActionCard, CalloutBanner, Card, CardTitle } from './index'

it.each([
  [{ tone: 'neutral' }, 'status'],
  [{}, 'status'],
  [{ tone: 'destructive' }, 'alert'],
  [{ tone: 'destructive', clickable: true }, undefined],
] as const)('announces a banner by its tone, and a clickable one as a button: %o', (props, role) => {
  const banner = mount(CalloutBanner, { props: { ...props, title: 'Offline' } })
  expect(banner.attributes('role')).toBe(role)
  expect(banner.element.tagName).toBe(role ? 'DIV' : 'BUTTON')
})

it('closes a clickable banner without activating it', async () => {
  const onClick = vi.fn()
  const banner = mount(CalloutBanner, {
    props: { clickable: true, dismissLabel: 'Dismiss' },
    attrs: { onClick },
  })
  await banner.get('[aria-label="Dismiss"]').trigger('click')
  expect(banner.emitted('dismiss')).toHaveLength(1)
  expect(onClick).not.toHaveBeenCalled()
  await banner.trigger('click')
  expect(onClick).toHaveBeenCalledTimes(1)
})

it('shows only the parts of a banner that have content', () => {
  const banner = mount(CalloutBanner, { slots: { default: '<i id="retry" />' } })
  expect(banner.text()).toBe('')
  expect(banner.find('svg').exists()).toBe(true)
  expect(banner.find('#retry').exists()).toBe(true)
  expect(banner.find('button').exists()).toBe(false)
})

it('renders an action card as what the caller asks for', () => {
  const button = mount(ActionCard, { props: { title: 'Advanced' } })
  expect(button.attributes('type')).toBe('button')
  expect(button.text()).toBe('Advanced')
  const link = mount(ActionCard, { props: { title: 'Advanced', as: 'a' }, attrs: { href: '#advanced' } })
  expect(link.element.outerHTML).toMatch(/^<a [^>]*href="#advanced"/)
  expect(link.attributes('type')).toBeUndefined()
})

it("lets the caller's class and attributes win on a card and its parts", () => {
  const card = mount(Card, { props: { class: 'gap-1' }, attrs: { tabindex: 0 }, slots: { default: 'x' } })
  expect(card.classes()).toContain('gap-1')
  expect(card.classes()).not.toContain('gap-4')
  expect(card.attributes()).toMatchObject({ 'data-slot': 'card', tabindex: '0' })
  const title = mount(CardTitle, { props: { class: 'text-body' }, attrs: { id: 'plan' } })
  expect(title.attributes()).toMatchObject({ 'data-slot': 'card-title', id: 'plan' })
  expect(title.classes()).toContain('text-body')
  expect(title.classes()).not.toContain('text-title')
})
