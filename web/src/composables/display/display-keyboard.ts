/** Turns keyboard events into presses and releases, and remembers which keys are down, so that all can be released. */
import { ALT, CONTROL, keysymForKey, keysyms, META, modifiers, SHIFT } from './keysyms'
import type { SendDisplayInput } from './types'

export interface DisplayKeyboardOptions {
  /** Command becomes Control, and the Mac's editing chords become those of the desktop. */
  mac: boolean
  active: () => boolean
  send: SendDisplayInput
  /** Called when a copy shortcut was sent to the desktop. */
  copy: () => void
  /** Called when the next paste event comes from the paste shortcut. */
  pasteShortcut: (shift: boolean) => void
}

/** These keys are tapped on every keydown: held down remotely, a late release would delete or move too far. */
const repeatingEdits = new Set([
  'Backspace',
  'Delete',
  'Home',
  'End',
  'ArrowLeft',
  'ArrowRight',
  'ArrowUp',
  'ArrowDown',
  'PageUp',
  'PageDown',
])
/** The keys that an earlier link may have left pressed, and that do the most harm. */
const RESET_KEYS = [SHIFT, CONTROL, ALT, META, keysyms.Backspace, keysyms.Delete]

const isModifierKey = ({ key }: KeyboardEvent) => modifiers.has(keysymForKey(key) ?? 0)
const isCopyKey = ({ key }: KeyboardEvent) => /^[cx]$/i.test(key)

function keysymForCharacter(character: string) {
  if (character === '\n') return keysyms.Enter
  if (character === '\t') return keysyms.Tab
  return character >= ' ' && character !== '\x7f' ? keysymForKey(character) : undefined
}

export function createDisplayKeyboard({ mac, active, send, copy, pasteShortcut }: DisplayKeyboardOptions) {
  /** The keysyms that are pressed on the desktop, in the order of pressing. */
  const held = new Set<number>()
  /** The keysym that each key has pressed: it is released as the same one, even when Shift has changed meanwhile. */
  const heldCodes = new Map<string, number>()
  /** The modifiers under the user's fingers. */
  const physical = new Set<number>()
  let needsReset = true

  const sendKey = (keysym: number, down: boolean) => send({ type: 'key', keysym, down })

  function setKey(keysym: number, down: boolean) {
    if (held.has(keysym) === down) return
    if (down) held.add(keysym)
    else held.delete(keysym)
    sendKey(keysym, down)
  }

  function tap(keysym: number) {
    setKey(keysym, false)
    setKey(keysym, true)
    setKey(keysym, false)
  }

  function tapWith(modifier: number, keysym: number) {
    setKey(modifier, true)
    tap(keysym)
    setKey(modifier, false)
  }

  const isWithOption = ({ altKey, metaKey, ctrlKey }: KeyboardEvent) => mac && altKey && !metaKey && !ctrlKey

  const isWordEdit = (event: KeyboardEvent) =>
    isWithOption(event) && (event.key === 'Backspace' || event.key === 'Delete')

  /** On many Mac keyboards, "@" and the brackets need Option. With Alt, the desktop would take them for shortcuts. */
  const isOptionCharacter = (event: KeyboardEvent) => isWithOption(event) && /^.$/su.test(event.key)

  const isPasteShortcut = ({ altKey, metaKey, ctrlKey, key }: KeyboardEvent) =>
    (mac ? metaKey && !ctrlKey : ctrlKey && !metaKey) && !altKey && key.toLowerCase() === 'v'

  function syncModifiers(event: KeyboardEvent) {
    if (needsReset) for (const keysym of RESET_KEYS) sendKey(keysym, false)
    needsReset = false
    const flags = [
      [SHIFT, event.shiftKey],
      [CONTROL, event.ctrlKey],
      [ALT, event.altKey],
      [META, event.metaKey && !mac],
    ] as const
    for (const [modifier, down] of flags) {
      if (down) physical.add(modifier)
      else physical.delete(modifier)
      if (modifier !== ALT) setKey(modifier, down)
      // Option alone may begin a character or a word edit, while Alt alone would open the desktop's menus.
      else if (!(mac && down && isModifierKey(event))) {
        setKey(ALT, down && !isWordEdit(event) && !isOptionCharacter(event))
      }
    }
  }

  /** Releases the other keys with Command: while that is down, macOS reports no keyup of them. */
  function releaseAroundCommand({ key }: KeyboardEvent) {
    if (!mac || key !== 'Meta') return
    for (const keysym of held) if (!modifiers.has(keysym)) setKey(keysym, false)
    heldCodes.clear()
  }

  function translateCommand(event: KeyboardEvent, keysym: number) {
    if (isCopyKey(event)) {
      if (event.repeat) return
      copy()
    }
    switch (event.key) {
      case 'Backspace':
      case 'Delete':
        tapWith(SHIFT, event.key === 'Backspace' ? keysyms.Home : keysyms.End)
        tap(keysym)
        return setKey(SHIFT, event.shiftKey)
      case 'ArrowLeft':
        return tap(keysyms.Home)
      case 'ArrowRight':
        return tap(keysyms.End)
      case 'ArrowUp':
        return tapWith(CONTROL, keysyms.Home)
      case 'ArrowDown':
        return tapWith(CONTROL, keysyms.End)
      default:
        return tapWith(CONTROL, keysym)
    }
  }

  function keydown(event: KeyboardEvent) {
    if (!active() || event.key === 'CapsLock') return
    syncModifiers(event)
    // Leave a paste to the browser, whose paste event carries the text.
    if (isPasteShortcut(event)) return pasteShortcut(event.shiftKey)
    event.preventDefault()

    const keysym = keysymForKey(event.key)
    if (keysym === undefined || modifiers.has(keysym)) return releaseAroundCommand(event)
    if (mac && event.metaKey && !event.ctrlKey && !event.altKey) return translateCommand(event, keysym)
    if (isWordEdit(event)) return tapWith(CONTROL, keysym)
    if (repeatingEdits.has(event.key)) return tap(keysym)
    if (event.repeat) return
    if (event.ctrlKey && !event.altKey && isCopyKey(event) && (!mac || event.shiftKey)) copy()
    setKey(keysym, true)
    if (event.code) heldCodes.set(event.code, keysym)
  }

  function keyup(event: KeyboardEvent) {
    if (!active() || event.key === 'CapsLock') return
    syncModifiers(event)
    releaseAroundCommand(event)
    const keysym = heldCodes.get(event.code) ?? keysymForKey(event.key)
    heldCodes.delete(event.code)
    if (keysym !== undefined) setKey(keysym, false)
  }

  /** Presses the modifiers again after a paste, which releases everything. */
  function restoreModifiers() {
    if (active()) for (const modifier of physical) sendKey(modifier, true)
  }

  /** Forgets what was pressed over the former link, without sending releases. */
  function reset() {
    held.clear()
    heldCodes.clear()
    physical.clear()
    needsReset = true
  }

  function release() {
    for (const keysym of [...held].toReversed()) setKey(keysym, false)
    reset()
  }

  function text(value: string) {
    if (!active()) return
    release()
    for (const character of value) {
      const keysym = keysymForCharacter(character)
      if (keysym !== undefined) tap(keysym)
    }
  }

  return { keydown, keyup, restoreModifiers, release, reset, text }
}
