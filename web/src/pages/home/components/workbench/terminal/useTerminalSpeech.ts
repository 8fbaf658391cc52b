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

  // In this mode the terminal lets Shift+Tab leave, and takes text from keys only: it would lose what is dictated.
  let isKeyDown = false
  function onKeydown(event: KeyboardEvent) {
    isKeyDown = true
    const isTab = event.key === 'Tab' && !event.ctrlKey && !event.altKey && !event.metaKey
    if (isTab && event.target === terminal.textarea) event.preventDefault()
  }
  useEventListener(host, 'keydown', onKeydown, { capture: true })
  // A key that leads to another window is released there.
  useEventListener(host, ['keyup', 'focusout'], () => (isKeyDown = false), { capture: true })
  useEventListener(host, 'input', (event) => {
    const { inputType, data } = event as InputEvent
    if (!isKeyDown && inputType === 'insertText' && data) terminal.input(data)
  })
}
