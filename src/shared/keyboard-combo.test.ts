/*
 * Checks how chords are read from text and written back, which chords a key press yields, and how
 * they look as key caps and menu accelerators. Presses come from the `press` fixture, which sets
 * the modifier flags by platform: `Mod` is Command on macOS and Control elsewhere.
 */
import { describe, expect, it } from 'vitest'
import {
  chord,
  displayKeyCombo,
  formatKeyCombo,
  keyCombosFromEvent,
  parseKeyCombo,
  toMenuAccelerator,
} from './keyboard-combo'
import { acceleratorForCommand } from './keyboard-bindings'
import { press } from './keyboard.fixtures'

// Text is split at `+` and empty words are dropped, so `Mod++` has no key left and is refused; the
// plus key is written `Plus`.
it.each([
  ['mod+shift+R', 'Mod+Shift+r'],
  ['Ctrl+Cmd+k', 'Mod+k'],
  [' Option + Space ', 'Alt+Space'],
  ['Mod+Plus', 'Mod+Plus'],
  ['F11', 'F11'],
  ['Mod++', undefined],
  ['Mod+a+b', undefined],
  ['Shift', undefined],
  ['  ', undefined],
])('%j reads as %s', (text, expected) => {
  const combo = parseKeyCombo(text)
  expect(combo && formatKeyCombo(combo)).toBe(expected)
})

describe('a recorded press', () => {
  // Where two chords are expected, the recorded one comes first: `!` on `Digit1` is read as `1`
  // from the physical key, then the typed `!` follows. AltGr is refused through
  // `getModifierState`, since its Control and Alt flags alone look like an ordinary chord.
  it.each([
    ['a digit under Shift', 'win', 'Alt+Shift+!', 'Digit1', ['Alt+Shift+1', 'Alt+Shift+!']],
    ['a digit on a French keyboard', 'linux', 'Mod+&', 'Digit1', ['Mod+1', 'Mod+&']],
    ['Control', 'win', 'Mod+K', 'KeyK', ['Mod+k']],
    ['a modifier on its own', 'win', 'Mod+Control', 'ControlLeft', []],
    ['"@" with AltGr', 'win', 'AltGr+@', 'KeyQ', []],
    ['a letter that is being composed', 'win', 'Composing+Mod+k', 'KeyK', []],
    ['an accent that waits for its letter', 'mac', 'Mod+Alt+Dead', 'KeyN', ['Mod+Alt+n', 'Mod+Alt+Dead']],
    ['a sign that the layout has moved', 'mac', 'Mod+Alt+‘', 'BracketRight', ['Mod+Alt+]', 'Mod+Alt+‘']],
    ['a character typed with Option', 'mac', 'Alt+€', 'KeyE', []],
    ['a function key with Option', 'mac', 'Alt+F5', 'F5', ['Alt+F5']],
    ['Control on macOS', 'mac', 'Control+k', 'KeyK', []],
  ] as const)('of %s (%s)', (_case, platform, keys, code, expected) => {
    const combos = keyCombosFromEvent(press(keys, { code, platform }), platform === 'mac')
    expect(combos.map(formatKeyCombo)).toEqual(expected)
  })
})

it.each([
  ['Mod+Alt+n', '⌘ ⌥ N', 'Ctrl Alt N'],
  ['Alt+Shift+Enter', '⌥ ⇧ ⏎', 'Alt Shift Enter'],
  ['Escape', '⎋', 'Esc'],
  ['Mod+Space', '⌘ Space', 'Ctrl Space'],
])('%s has the key caps %s and %s', (text, mac, others) => {
  expect(displayKeyCombo(chord(text), 'mac').join(' ')).toBe(mac)
  expect(displayKeyCombo(chord(text), 'win').join(' ')).toBe(others)
})

it('writes chords as the native menu does', () => {
  // Arrows, Escape, Space and plus have menu names of their own; `PageDown` passes unchanged, and
  // a single character is put in upper case, as `w` becomes `W` below.
  const written = ['ArrowLeft', 'Alt+Space', 'Mod+Plus', 'Alt+Shift+PageDown', 'Mod+Alt+]', 'Escape'].map(
    (text) => toMenuAccelerator(chord(text)),
  )
  expect(written).toEqual([
    'Left',
    'Alt+Space',
    'CmdOrCtrl+Plus',
    'Alt+Shift+PageDown',
    'CmdOrCtrl+Alt+]',
    'Esc',
  ])
  expect(acceleratorForCommand('close-current-workspace-tab')).toBe('CmdOrCtrl+W')
})
