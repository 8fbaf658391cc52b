/** Chords: how they are written, stored, pressed and shown. The shell uses this file too: no DOM, no framework. */
export type KeyboardPlatform = 'mac' | 'win' | 'linux'

/** A key with its modifiers. `mod` is Command on macOS and Control elsewhere. */
export interface Chord {
  /** A character in lower case, or a name as key events report it: "Enter", "PageDown". */
  key: string
  mod?: boolean
  alt?: boolean
  shift?: boolean
}
export type KeyCombo = Required<Chord>

export interface KeyPress {
  readonly key: string
  /** The physical key, whatever it types in the user's layout. */
  readonly code: string
  readonly ctrlKey: boolean
  readonly metaKey: boolean
  readonly altKey: boolean
  readonly shiftKey: boolean
}
export type KeyPressEvent = KeyPress & Pick<KeyboardEvent, 'isComposing' | 'keyCode' | 'getModifierState'>

const MODIFIER_KEYS = [
  'Shift',
  'Control',
  'Alt',
  'Meta',
  'CapsLock',
  'NumLock',
  'ScrollLock',
  'AltGraph',
  'OS',
  'Fn',
  'FnLock',
]

/** The names accepted for each modifier, so that a shortcut saved on another system can be read. */
const MODIFIER_WORDS = {
  mod: ['mod', 'cmd', 'command', 'ctrl', 'control', 'meta', 'super'],
  alt: ['alt', 'option', 'opt'],
  shift: ['shift'],
}
const modifiers = ['mod', 'alt', 'shift'] as const

const CODE_KEYS = new Map([
  ['Minus', '-'],
  ['Equal', '='],
  ['BracketLeft', '['],
  ['BracketRight', ']'],
  ['Backslash', '\\'],
  ['Semicolon', ';'],
  ['Quote', "'"],
  ['Comma', ','],
  ['Period', '.'],
  ['Slash', '/'],
  ['Backquote', '`'],
])

const isCharacter = (key: string) => key.length === 1

export function canonicalKey(key: string): string {
  if (key === 'Space' || key === 'Spacebar') return ' '
  if (key === 'Plus') return '+'
  return isCharacter(key) ? key.toLowerCase() : key
}

export function parseKeyCombo(text: string): KeyCombo | undefined {
  const combo: KeyCombo = { key: '', mod: false, alt: false, shift: false }
  const words = text.split('+').map((word) => word.trim())
  for (const word of words.filter(Boolean)) {
    const modifier = modifiers.find((each) => MODIFIER_WORDS[each].includes(word.toLowerCase()))
    if (modifier) combo[modifier] = true
    else if (combo.key) return undefined
    else combo.key = canonicalKey(word)
  }
  return combo.key ? combo : undefined
}

/** Parses a chord that is written in the code; throws if it isn't one. */
export function chord(text: string): KeyCombo {
  const combo = parseKeyCombo(text)
  if (!combo) throw new Error(`Not a chord: "${text}"`)
  return combo
}

export function formatKeyCombo(combo: Chord): string {
  const key = combo.key === ' ' ? 'Space' : combo.key === '+' ? 'Plus' : combo.key
  return [combo.mod && 'Mod', combo.alt && 'Alt', combo.shift && 'Shift', key].filter(Boolean).join('+')
}

export const comboFromBinding = ({ key, mod = false, alt = false, shift = false }: Chord): KeyCombo => ({
  key: canonicalKey(key),
  mod,
  alt,
  shift,
})

export const keyCombosEqual = (a: Chord, b: Chord) =>
  formatKeyCombo(comboFromBinding(a)) === formatKeyCombo(comboFromBinding(b))

export const isModifierKey = (key: string) => MODIFIER_KEYS.includes(key)

/**
 * The key that a press means. Shift turns a digit into a sign, and on macOS Option turns most keys into other
 * characters, so there the physical key decides.
 */
export function shortcutKeyFromEvent(
  press: Pick<KeyPress, 'key' | 'code' | 'metaKey' | 'altKey'>,
  isMac: boolean,
): string {
  const { key, code } = press
  const digit = /^Digit(\d)$/.exec(code)?.[1]
  if (digit) return digit
  if (!isMac || !press.metaKey || !press.altKey) return key
  return /^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase() ?? CODE_KEYS.get(code) ?? key
}

/** False while text is composed, as in Japanese, and for AltGr, which other systems report as Control and Alt. */
export function canBeShortcut(event: KeyPressEvent, isMac: boolean): boolean {
  const isComposing = event.isComposing || event.keyCode === 229
  return !isComposing && (!event.getModifierState('AltGraph') || (isMac && event.metaKey))
}

/** The chord to record for a press; none for one that types or could never be a shortcut. */
export function keyComboFromEvent(event: KeyPressEvent, isMac: boolean): KeyCombo | undefined {
  const { key, altKey: alt, shiftKey: shift } = event
  if (isModifierKey(key) || !canBeShortcut(event, isMac)) return undefined
  if (isMac && event.ctrlKey) return undefined
  const mod = isMac ? event.metaKey : event.ctrlKey
  if (isMac && typesCharacterOnMac({ key, mod, alt })) return undefined
  return { key: canonicalKey(shortcutKeyFromEvent(event, isMac)), mod, alt, shift }
}

/** Option without Command types: "@", "€", or an accent that waits for its letter. */
export const typesCharacterOnMac = ({ key, mod, alt }: Chord) =>
  Boolean(alt && !mod && (isCharacter(key) || key === 'Dead'))

/** The chord to record, then the one with the character as typed: a shortcut may be known by either. */
export function keyCombosFromEvent(event: KeyPressEvent, isMac: boolean): KeyCombo[] {
  const recorded = keyComboFromEvent(event, isMac)
  if (!recorded) return []
  const typed = canonicalKey(event.key)
  return typed === recorded.key ? [recorded] : [recorded, { ...recorded, key: typed }]
}

const KEY_LABELS = new Map([
  ['Escape', 'Esc'],
  ['ArrowLeft', '←'],
  ['ArrowRight', '→'],
  ['ArrowUp', '↑'],
  ['ArrowDown', '↓'],
  [' ', 'Space'],
])
const MAC_KEY_LABELS = new Map([
  ...KEY_LABELS,
  ['Escape', '⎋'],
  ['Enter', '⏎'],
  ['Backspace', '⌫'],
  ['Delete', '⌦'],
  ['Tab', '⇥'],
])

/** The chord for display, with one text for each key. */
export function displayKeyCombo(combo: Chord, platform: KeyboardPlatform): string[] {
  const isMac = platform === 'mac'
  const [mod, alt, shift] = isMac ? ['⌘', '⌥', '⇧'] : ['Ctrl', 'Alt', 'Shift']
  const key = (isMac ? MAC_KEY_LABELS : KEY_LABELS).get(combo.key) ?? upperCaseCharacter(combo.key)
  return [combo.mod && mod, combo.alt && alt, combo.shift && shift, key].filter(
    (cap) => typeof cap === 'string',
  )
}

const ACCELERATOR_KEYS = new Map([
  ['ArrowLeft', 'Left'],
  ['ArrowRight', 'Right'],
  ['ArrowUp', 'Up'],
  ['ArrowDown', 'Down'],
  ['Escape', 'Esc'],
  [' ', 'Space'],
  ['+', 'Plus'],
])

/** The chord as a native menu writes it. The shell compares these texts, so there must be only one for a chord. */
export function toMenuAccelerator({ key, mod, alt, shift }: Chord): string {
  const name = ACCELERATOR_KEYS.get(key) ?? upperCaseCharacter(key)
  return [mod && 'CmdOrCtrl', alt && 'Alt', shift && 'Shift', name].filter(Boolean).join('+')
}

const upperCaseCharacter = (key: string) => (isCharacter(key) ? key.toUpperCase() : key)
