import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { defineComponent, h, KeepAlive, nextTick, ref } from 'vue'
import { createKeyboardCommandRegistry, KEYBOARD_REGISTRY, useKeyboardCommand } from './keyboard-commands'

it('asks the handlers in turn until one says true', () => {
  const registry = createKeyboardCommandRegistry((command) => command !== 'open-settings')
  const [first, second, third] = [vi.fn(() => 'yes'), vi.fn(() => true), vi.fn()]
  const withdraw = [first, second, third].map((handler) => registry.register('show-files', handler))
  expect(registry.dispatch('show-files')).toBe(true)
  expect([first, second, third].map((handler) => handler.mock.calls.length)).toEqual([1, 1, 0])

  for (const stop of withdraw) stop()
  expect(registry.dispatch('show-files')).toBe(false)
  expect(registry.dispatch('open-settings')).toBe(true) // refused, so nobody else may act on the key
})

it('leaves out a component that is kept alive in the background', async () => {
  const registry = createKeyboardCommandRegistry()
  const shown = ref(true)
  const Viewer = defineComponent(() => {
    useKeyboardCommand('save-active-file', () => true)
    return () => h('p')
  })
  const page = mount(() => h(KeepAlive, () => (shown.value ? h(Viewer) : undefined)), {
    global: { provide: { [KEYBOARD_REGISTRY as symbol]: registry } },
  })
  const answers = []
  for (const next of [false, true]) {
    answers.push(registry.dispatch('save-active-file'))
    shown.value = next
    await nextTick()
  }
  answers.push(registry.dispatch('save-active-file'))
  page.unmount()
  answers.push(registry.dispatch('save-active-file'))
  expect(answers).toEqual([true, false, true, false])
})
