import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { InfoHint, InlineLoadingRow, Item, ItemGroup, LabelSwap } from './index'

enableAutoUnmount(afterEach)

describe('LabelSwap', () => {
  beforeEach(() => {
    vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockImplementation(function (this: HTMLElement) {
      return new DOMRect(0, 0, this.textContent.length * 10 + 0.2, 20)
    })
  })
  const swap = (active: string) =>
    mount(LabelSwap, { props: { active }, slots: { idle: 'Copy', done: 'Copied' } })

  it('is as wide as the label that shows', async () => {
    const label = swap('idle')
    const look = () => (label.element as HTMLElement).style
    expect(look().transition).toBe('none')
    await nextTick()
    expect(look().width).toBe('41px')
    await vi.waitFor(() => expect(look().transition).toContain('width'))
    await label.setProps({ active: 'done' })
    await nextTick()
    expect(look().width).toBe('61px')
    expect(label.findAll('[data-label]:not([aria-hidden])').map((part) => part.text())).toEqual(['Copied'])

    await label.setProps({ active: 'neither' })
    await nextTick()
    expect(look().width).toBe('61px')
    expect(label.find('[data-label]:not([aria-hidden])').exists()).toBe(false)
  })
})

it.each([
  ['touch', ['open', 'closed']],
  ['mouse', ['closed', 'closed']],
])('a hint pressed twice by %s is %j', async (pointerType, states) => {
  const hint = mount(InfoHint, { props: { text: 'Only you can see this.' }, attachTo: document.body })
  const icon = hint.get('[data-slot=info-hint]')
  for (const state of states) {
    await icon.trigger('pointerdown', { pointerType })
    await icon.trigger('click')
    expect(icon.attributes('data-state')).toContain(state)
  }
})

it('makes a list of whatever its items are', () => {
  const list = mount({
    components: { Item, ItemGroup },
    template: `<ItemGroup><Item as="button">One</Item><Item v-for="n in 2" :key="n">{{ n }}</Item></ItemGroup>`,
  })
  expect(list.attributes('role')).toBe('list')
  expect(list.findAll('[role=list] > [role=listitem] > [data-slot=item]')).toHaveLength(3)
})

it('marks a loading row of a settings card, and shows the spinner alone without a text', () => {
  const row = mount(InlineLoadingRow, { props: { surface: 'card-row' } })
  expect(row.attributes('data-settings-row')).toBe('')
  expect(row.element.children).toHaveLength(1)
})
