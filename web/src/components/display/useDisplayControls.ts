/** Keyboard, input method, pointer and clipboard of a display pane, joined to its transport. */
import { useEventListener } from '@vueuse/core'
import { type Ref, shallowRef, watch } from 'vue'
import { createDisplayInput } from '@/composables/display/display-input'
import { createDisplayKeyboard } from '@/composables/display/display-keyboard'
import { createDisplayTextInput } from '@/composables/display/display-text-input'
import type { SendDisplayInput } from '@/composables/display/types'
import { useDisplayClipboard } from '@/composables/display/useDisplayClipboard'
import { appKeyboardCommands } from '@/lib/keyboard-commands'
import { findKeyboardShortcut } from '@/lib/keyboard-listener'
import { detectPlatform } from '@/lib/keyboard-platform'
import { useKeyboardShortcutsStore } from '@/store/keyboard-shortcuts'
import type { DisplayTransport } from './transport'
import { createVideoPointer } from './video-pointer'

export interface DisplayControlsOptions {
  transport: DisplayTransport
  viewing: Readonly<Ref<boolean>>
  pane: Readonly<Ref<HTMLElement | null>>
  video: Readonly<Ref<HTMLVideoElement | null>>
  /** The invisible text field that has the focus while the user controls the desktop. */
  field: Readonly<Ref<HTMLTextAreaElement | null>>
}

/**
 * Key, composition and paste events reach the hidden field, and mouse events reach the video
 * pointer. What they produce as input messages goes through `sendInput`, so keyboard and pointer
 * share one ordered path to the transport. The caller has to bind `fieldListeners` to the field
 * and place it at `keyboardPosition`.
 */
export function useDisplayControls({ transport, viewing, pane, video, field }: DisplayControlsOptions) {
  const shortcuts = useKeyboardShortcutsStore()
  /** The field follows the last press, since an input method opens its candidates beside it. */
  const keyboardPosition = shallowRef({ left: '0px', top: '0px' })
  // Set by the keyboard when it sees a paste shortcut and used up by the paste event that follows,
  // which does not tell whether Shift was held.
  let pasteWithShift = false

  const isDriven = () => viewing.value && transport.inputReady()
  const orderedInput = createDisplayInput(transport.send)
  const sendInput: SendDisplayInput = (message) => {
    // While the pane is not viewing, messages are dropped and not kept for later.
    if (viewing.value) orderedInput.input(message)
  }

  const clipboard = useDisplayClipboard(transport, () => viewing.value)
  const keyboard = createDisplayKeyboard({
    mac: detectPlatform() === 'mac',
    active: isDriven,
    send: sendInput,
    copy: () => clipboard.prepareRemoteCopy(),
    pasteShortcut: (shift) => (pasteWithShift = shift),
  })
  const textInput = createDisplayTextInput({
    // The field stays the active element when the whole window loses the focus, so `hasFocus` has
    // to be asked too.
    active: () => isDriven() && document.hasFocus() && document.activeElement === field.value,
    release: keyboard.release,
    text: keyboard.text,
  })
  const pointer = createVideoPointer({
    video: () => video.value,
    inputReady: transport.inputReady,
    send: sendInput,
    onPress,
    onRelease,
  })

  function focusKeyboard() {
    // The field moves to the point of the press; without `preventScroll` the browser could scroll
    // the page to it.
    field.value?.focus({ preventScroll: true })
  }

  function emptyField() {
    if (field.value) field.value.value = ''
  }

  function cancelTextInput() {
    textInput.cancel()
    emptyField()
  }

  // Runs when the window or the field loses the focus and when `viewing` changes, so it can run
  // several times in a row. Waiting input is cancelled before the keyboard releases its keys.
  function releaseKeyboard() {
    cancelTextInput()
    transport.releasePointer?.()
    clipboard.cancelPointerCopy()
    orderedInput.cancel()
    keyboard.release()
    pointer.reset()
    pasteWithShift = false
  }

  function onPress(event: MouseEvent) {
    if (!isDriven() || !pane.value) return
    const { left, top } = pane.value.getBoundingClientRect()
    // Client coordinates are relative to the window, the field's position to the pane: a press at
    // x 500 in a pane that starts at 200 gives 300px.
    keyboardPosition.value = { left: `${event.clientX - left}px`, top: `${event.clientY - top}px` }
    focusKeyboard()
    if (event.button === 0) clipboard.preparePointerCopy()
  }

  function onRelease(event: MouseEvent) {
    if (isDriven() && event.button === 0) clipboard.preparePointerCopy(true)
  }

  /** The desktop takes Tab as well, so one shortcut has to lead the keyboard out of it. */
  const leadsOut = (event: KeyboardEvent) =>
    findKeyboardShortcut(event, shortcuts.effectiveBindings)?.command === appKeyboardCommands.focusChatInput

  function onKeyDown(event: KeyboardEvent) {
    // Returns before the event is stopped, so that the shortcut still reaches the listeners of the
    // app. Other keys end here and do not trigger shortcuts further up the page.
    if (leadsOut(event)) return
    event.stopPropagation()
    // Text input is asked first; a key that it takes must not be sent as a key press as well.
    if (!textInput.keydown(event)) keyboard.keydown(event)
  }

  function onKeyUp(event: KeyboardEvent) {
    event.stopPropagation()
    event.preventDefault()
    if (textInput.keyup(event)) return
    // If no paste event came between press and release, the note about Shift must not pass to a
    // later paste.
    if (event.key.toLowerCase() === 'v') pasteWithShift = false
    keyboard.keyup(event)
  }

  function onCompositionEnd({ data }: CompositionEvent) {
    textInput.end(data)
    emptyField()
  }

  function onTextInput({ data, isComposing }: InputEvent) {
    // `data` is null for some kinds of input, and then the field's whole content counts. The field
    // is emptied just when the text was taken, so that an unfinished composition keeps its text.
    if (textInput.input(data ?? field.value?.value ?? '', isComposing)) emptyField()
  }

  function onPaste(event: ClipboardEvent) {
    // Keeps the browser from inserting the text into the field, which would send it a second time
    // as typed input.
    event.preventDefault()
    if (!event.clipboardData?.types.includes('text/plain')) return
    const shift = pasteWithShift
    pasteWithShift = false
    orderedInput.cancel()
    clipboard.pasteText(event.clipboardData.getData('text/plain'), shift)
    keyboard.restoreModifiers()
  }

  // Capturing on the window comes before the handlers of the pressed element, so unfinished text
  // is dropped before the press moves the field.
  useEventListener(window, 'pointerdown', cancelTextInput, { capture: true })
  useEventListener(window, 'blur', releaseKeyboard)
  // Synchronous, since a pane that has stopped viewing can no longer release its keys.
  watch(viewing, releaseKeyboard, { flush: 'sync' })
  // A new channel starts without the input that was meant for the old one, and the keyboard
  // forgets its state through `reset`, not through `release`.
  watch(
    transport.inputChannel,
    () => {
      orderedInput.cancel()
      cancelTextInput()
      keyboard.reset()
    },
    { flush: 'sync' },
  )

  const fieldListeners = {
    keydown: onKeyDown,
    keyup: onKeyUp,
    compositionstart: textInput.start,
    compositionend: onCompositionEnd,
    input: onTextInput,
    paste: onPaste,
    blur: releaseKeyboard,
  }
  return { keyboardPosition, fieldListeners, pointer, focusKeyboard, releaseKeyboard, onPress, onRelease }
}
