/** Has a screen reader read the output while the terminal has the keyboard. Beside a chat, a program stays silent. */
import { useEventListener, useFocusWithin } from '@vueuse/core'
import { Terminal } from '@xterm/xterm'
import { type Ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'

export function useTerminalSpeech(terminal: Terminal, host: Readonly<Ref<HTMLElement | null>>) {
  const { t } = useI18n()
  Terminal.strings.promptLabel = t('bots.terminal.input')
  Terminal.strings.tooMuchOutput = t('bots.terminal.tooMuchOutput')

  const { focused } = useFocusWithin(host)
  watch(focused, (hasKeyboard) => (terminal.options.screenReaderMode = hasKeyboard))

  // In this mode the terminal leaves its keys to the browser too: Shift+Tab would leave it, and F5 load the page anew.
  terminal.onKey(({ domEvent }) => /^(Tab|F\d+)$/.test(domEvent.key) && domEvent.preventDefault())

  // It also takes text from keys only, and would lose what is dictated.
  let isKeyDown = false
  useEventListener(host, 'keydown', () => (isKeyDown = true), { capture: true })
  // A key that leads to another window is released there.
  useEventListener(host, ['keyup', 'focusout'], () => (isKeyDown = false), { capture: true })
  useEventListener(host, 'input', (event) => {
    const { inputType, data } = event as InputEvent
    if (!isKeyDown && inputType === 'insertText' && data) terminal.input(data)
  })
}
