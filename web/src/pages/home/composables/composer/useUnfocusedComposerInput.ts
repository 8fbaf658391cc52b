import { useEventListener } from '@vueuse/core'
import { insertText } from '@/lib/insert-text'
import { isKeyboardElementVisible } from '@/lib/keyboard-gate'
import { focusIsInTextInput, TEXT_INPUT_OWNER } from '@/lib/text-input-owner'
import { detectOsFamily } from '@/utils/environment'

const OPEN_OVERLAY = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]'
const PRESSED_BY_SPACE = 'button, a[href], [role="button"], [role="checkbox"], [role="switch"]'
/** The names of the first key of a word in an input method, and of an accented letter. */
const COMPOSING_KEYS = new Set(['Process', 'Dead'])

export interface UnfocusedComposerInputOptions {
  textarea: () => HTMLTextAreaElement | null
  enabled: () => boolean
  /** The composer's own handler, which cancels a paste that it turns into attachments. */
  onPaste: (event: ClipboardEvent) => void
}

const hasBox = (element: Element) => element.getClientRects().length > 0
const passesThrough = (event: Event, selector: string) =>
  event.composedPath().some((each) => each instanceof Element && each.matches(selector))

function typesCharacter(event: KeyboardEvent): boolean {
  const { key = '', metaKey, ctrlKey, altKey } = event
  if (metaKey || event.isComposing) return false
  const isOption = altKey && !ctrlKey && detectOsFamily() === 'mac'
  if ((ctrlKey || altKey) && !isOption && !event.getModifierState('AltGraph')) return false
  if (key === ' ') return !passesThrough(event, PRESSED_BY_SPACE)
  return key.length === 1 || COMPOSING_KEYS.has(key)
}

/** What is typed or pasted while no field, editor or overlay has the keyboard goes into the composer. */
export function useUnfocusedComposerInput({ textarea, enabled, onPaste }: UnfocusedComposerInputOptions) {
  function destinationOf(event: Event): HTMLTextAreaElement | undefined {
    const field = textarea()
    if (event.defaultPrevented || !enabled() || !field?.isConnected) return undefined
    // Checked first: every key typed into a field ends here, and the checks below lay out the page.
    if (focusIsInTextInput() || passesThrough(event, TEXT_INPUT_OWNER)) return undefined
    if (field.disabled || field.readOnly || !hasBox(field)) return undefined
    const overlays = [...document.querySelectorAll(OPEN_OVERLAY)]
    return overlays.some((overlay) => isKeyboardElementVisible(overlay)) ? undefined : field
  }

  // The key is not cancelled: its character goes to whatever has the focus afterwards.
  useEventListener(document, 'keydown', (event) => {
    if (typesCharacter(event)) destinationOf(event)?.focus({ preventScroll: true })
  })

  useEventListener(document, 'paste', (event) => {
    const field = destinationOf(event)
    const text = event.clipboardData?.getData('text/plain')
    if (!field || !text || !event.cancelable) return
    field.focus({ preventScroll: true })
    onPaste(event)
    if (event.defaultPrevented) return
    event.preventDefault()
    insertText(field, text)
  })

  // Text that comes without a key, as from dictation.
  useEventListener(document, 'beforeinput', (event) => {
    if (event.isComposing || event.inputType !== 'insertText' || !event.data || !event.cancelable) return
    const field = destinationOf(event)
    if (!field) return
    event.preventDefault()
    insertText(field, event.data)
  })
}
