/**
 * Turns key names into keysyms: single characters by code point, F1 to F12 by offset, other names
 * by table, and undefined for the rest.
 */
export const SHIFT = 0xffe1
export const CONTROL = 0xffe3
export const ALT = 0xffe9
export const META = 0xffeb
export const modifiers: ReadonlySet<number> = new Set([SHIFT, CONTROL, ALT, META])

const LATIN1_MAX_CODE_POINT = 0xff
const UNICODE_KEYSYM_PREFIX = 0x0100_0000
const F1 = 0xffbe

export const keysyms = {
  Backspace: 0xff08,
  Tab: 0xff09,
  Enter: 0xff0d,
  Escape: 0xff1b,
  Delete: 0xffff,
  Home: 0xff50,
  ArrowLeft: 0xff51,
  ArrowUp: 0xff52,
  ArrowRight: 0xff53,
  ArrowDown: 0xff54,
  PageUp: 0xff55,
  PageDown: 0xff56,
  End: 0xff57,
  Insert: 0xff63,
  Shift: SHIFT,
  Control: CONTROL,
  Alt: ALT,
  Meta: META,
}
const namedKeys = new Map(Object.entries(keysyms))

/** The X11 keysym for the `key` of a keyboard event, or for one character of a text. */
export function keysymForKey(key: string): number | undefined {
  if (/^.$/su.test(key)) {
    const codePoint = key.codePointAt(0)!
    // "é" stays 0xe9, while "€" (0x20ac) lies beyond Latin-1 and becomes 0x010020ac.
    return codePoint <= LATIN1_MAX_CODE_POINT ? codePoint : UNICODE_KEYSYM_PREFIX | codePoint
  }
  // F5 gives 0xffbe + 5 - 1 = 0xffc2.
  if (/^F(?:[1-9]|1[0-2])$/.test(key)) return F1 + Number(key.slice(1)) - 1
  return namedKeys.get(key)
}
