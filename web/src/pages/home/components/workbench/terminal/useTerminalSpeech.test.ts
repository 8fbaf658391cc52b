/*
 * Sends DOM events to a text field inside the host and checks that dictated text reaches the
 * terminal's `input`, although a key was pressed and its release never arrived.
 */
import { mount } from '@vue/test-utils'
import type { Terminal } from '@xterm/xterm'
import { expect, it, vi } from 'vitest'
import { h, nextTick, ref } from 'vue'
import { i18n } from '@/i18n'
import { useTerminalSpeech } from './useTerminalSpeech'

it('takes dictated text also after a key whose release went to another window', async () => {
  const input = vi.fn()
  const host = ref<HTMLElement | null>(null)
  const setup = () => {
    useTerminalSpeech({ input, onKey: vi.fn(), options: {} } as unknown as Terminal, host)
    return () => h('div', { ref: host }, h('textarea'))
  }
  const field = mount({ setup }, { global: { plugins: [i18n] } }).get('textarea').element
  // The events must bubble, since the input listener sits on the surrounding `div`.
  const dictate = (data: string) =>
    field.dispatchEvent(new InputEvent('input', { inputType: 'insertText', data, bubbles: true }))

  // The host is null during setup, so the listeners are attached after it has been rendered.
  await nextTick()
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Alt', bubbles: true }))
  // Stands for the move to another window: no `keyup` follows the Alt press, and this event alone
  // has to clear the pressed state.
  field.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
  dictate('git status')
  expect(input.mock.calls).toEqual([['git status']])
})
