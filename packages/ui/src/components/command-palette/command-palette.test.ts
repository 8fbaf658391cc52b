import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, describe, expect, it } from 'vitest'
import { nextTick } from 'vue'
import * as palette from './index'

enableAutoUnmount(afterEach)

/** A palette with everything that its state and its bridge offer in reach. */
async function open(rows: string, data: Record<string, unknown> = {}, attributes = '') {
  let command!: palette.CommandState
  const Spy = {
    setup() {
      command = palette.injectCommand()
      return () => null
    },
  }
  const wrapper = mount(
    {
      components: { ...palette, Spy },
      data: () => data,
      template: `<Command ${attributes}><Spy /><CommandKeyBridge>
          <CommandList aria-label="Commands">${rows}</CommandList>
        </CommandKeyBridge></Command>`,
    },
    { attachTo: document.body },
  )
  await flushPromises()
  const bridge = wrapper.getComponent(palette.CommandKeyBridge).vm
  const shown = () =>
    wrapper
      .findAll('[data-slot=command-item]')
      .filter((row) => !row.element.closest('[hidden]'))
      .map((row) => row.text())
  const marked = () => wrapper.element.querySelector('[data-highlighted]')?.textContent.trim()
  const press = async (key: string, init: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent('keydown', { key, ...init })
    if (key === 'Enter') bridge.select(event)
    else bridge.navigate(event)
    await nextTick()
  }
  return { wrapper, bridge, command, shown, marked, press }
}

const rows = `
  <CommandGroup heading="Chat"><CommandItem value="new">New chat</CommandItem>
    <CommandItem value="cafe">Café <small>menu</small></CommandItem></CommandGroup>
  <CommandGroup heading="View"><CommandItem value="calendar">カレンダー</CommandItem></CommandGroup>`

describe('search', () => {
  it.each([
    ['', ['New chat', 'Café menu', 'カレンダー']],
    ['CHAT', ['New chat']],
    ['cafe MENU', ['Café menu']],
    ['かれんだ', ['カレンダー']],
    ['nothing', []],
  ])('"%s" leaves %j', async (search, left) => {
    const { command, shown } = await open(rows)
    command.search = search
    await nextTick()
    expect(shown()).toEqual(left)
    expect(command.filtered.count).toBe(left.length)
  })

  it('draws a row that comes while somebody searches, until the next letter', async () => {
    const { wrapper, command, shown } = await open(
      `<CommandGroup><CommandItem value="a">One</CommandItem><CommandItem v-if="late" value="b">Two</CommandItem></CommandGroup>`,
      { late: false },
    )
    command.search = 'on'
    await wrapper.setData({ late: true })
    expect(shown()).toEqual(['One', 'Two'])
    command.search = 'one'
    await nextTick()
    expect(shown()).toEqual(['One'])
  })

  it('ends with a choice', async () => {
    const { wrapper, command, shown } = await open(rows)
    command.search = 'chat'
    await nextTick()
    await wrapper.get('[data-slot=command-item]').trigger('click')
    expect(command.search).toBe('')
    expect(shown()).toHaveLength(3)
  })

  it('finds rows that a long list has not drawn', async () => {
    const cities = Array.from({ length: 5000 }, (_, n) => `City ${n}`)
    const { command, shown } = await open(
      `<CommandGroup><CommandItem v-for="city in cities" :key="city" :value="city">{{ city }}</CommandItem></CommandGroup>`,
      { cities },
    )
    expect(shown().length).toBeLessThan(100)
    expect(command.filtered.count).toBe(5000)
    command.search = 'city 4321'
    await nextTick()
    expect(shown()).toEqual(['City 4321'])
  })
})

describe('marked row', () => {
  it('is the reader’s choice, by key or pointer', async () => {
    const { wrapper, bridge, marked, press } = await open(rows)
    expect(marked()).toBeUndefined()
    expect(bridge.hasHighlight).toBe(false)
    await press('ArrowDown')
    expect(marked()).toBe('New chat')
    expect(bridge.hasHighlight).toBe(true)

    const second = wrapper.findAll('[data-slot=command-item]')[1]!
    await second.trigger('pointerleave')
    expect(marked()).toBe('New chat')
    await second.trigger('pointermove')
    expect(marked()).toBe('Café menu')
    await second.trigger('pointerleave')
    expect(marked()).toBeUndefined()
  })

  it('is there from the start when the caller asks for it, or has a value', async () => {
    expect((await open(rows, {}, 'highlight-first-on-open')).marked()).toBe('New chat')
    expect((await open(rows, {}, 'model-value="cafe"')).marked()).toBe('Café menu')
  })

  it('is chosen through the bridge, while the focus stays in the field', async () => {
    const field = document.body.appendChild(document.createElement('input'))
    field.focus()
    const { wrapper, press } = await open(rows)
    await press('ArrowDown')
    await press('ArrowDown', { isComposing: true })
    await press('Enter', { isComposing: true })
    const command = wrapper.getComponent(palette.Command)
    expect(command.emitted('update:modelValue')).toBeUndefined()
    await press('Enter')
    expect(command.emitted('update:modelValue')).toEqual([['new']])
    expect(document.activeElement).toBe(field)
  })

  it('is never a disabled one, nor can that be pressed', async () => {
    const { wrapper, marked, press } = await open(
      `<CommandItem value="a" disabled @select="chosen = true">Now</CommandItem><CommandItem value="b">Later</CommandItem>`,
      { chosen: false },
    )
    await press('ArrowDown')
    expect(marked()).toBe('Later')
    await wrapper.get('[data-disabled]').trigger('click')
    expect(wrapper.vm.$data).toEqual({ chosen: false })
  })
})
