import type { KeyboardPlatform } from './keyboard-combo'

type Press = { code?: string; platform?: KeyboardPlatform; repeat?: boolean }

/** A key press as the system reports it, from the modifiers held and the key typed: "Mod+Alt+n", "AltGr+@". */
export function press(keys: string, { code = '', platform = 'win', repeat }: Press = {}): KeyboardEvent {
  const parts = keys.split('+')
  const typed = parts.pop()!
  const has = (name: string) => parts.includes(name)
  const altGr = has('AltGr')
  const event = new KeyboardEvent('keydown', {
    key: typed,
    code,
    // Windows reports AltGr as Control and Alt.
    ctrlKey: has('Control') || (has('Mod') && platform !== 'mac') || altGr,
    metaKey: has('Meta') || (has('Mod') && platform === 'mac'),
    altKey: has('Alt') || altGr,
    shiftKey: has('Shift'),
    isComposing: has('Composing'),
    repeat,
    bubbles: true,
    cancelable: true,
  })
  event.getModifierState = (name) => name === 'AltGraph' && altGr
  return event
}
