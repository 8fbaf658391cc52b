/*
 * Pins down the two forms of a typed font list. The stored form parts the names with a comma and a
 * space, drops a name with an open quote and is empty for the default. The CSS form quotes the
 * names, leaves generic families bare and adds fallbacks.
 */
import { describe, expect, it } from 'vitest'
import {
  cssCodeFontFamilyStyleValue,
  cssFontFamilyStyleValue,
  DEFAULT_UI_FONT_FAMILY,
  normalizeStoredFontFamilyInput,
} from './font-families'

const stored = (text: unknown) => normalizeStoredFontFamilyInput(text, DEFAULT_UI_FONT_FAMILY)

describe('a typed list of font families', () => {
  it.each([
    ['Inter;; Noto Sans', 'Inter, Noto Sans'],
    [' ,Inter\r\nDisplay; ', 'Inter Display'],
    ['"Comma, Sans", Inter', '"Comma, Sans", Inter'],
    ['Back\\,slash, Inter', 'Back\\,slash, Inter'],
    ['Inter, "Open', 'Inter'],
    ['Default', ''],
    ['SYSTEM-UI, SANS-SERIF', ''],
    [' ; , ', ''],
    [null, ''],
  ])('%j is stored as %j', (typed, expected) => {
    expect(stored(typed)).toBe(expected)
  })

  it('is cut at 256 characters, never through one', () => {
    expect(stored('x'.repeat(300))).toBe('x'.repeat(256))
    // The emoji takes two UTF-16 units, at indexes 255 and 256. The cut keeps only the first, and
    // that half is dropped too.
    expect(stored(`${'x'.repeat(255)}🙂`)).toBe('x'.repeat(255))
  })

  it('drops the families that would make it too long once it is spaced out', () => {
    // With bare commas these are 255 characters, which pass the cut. Spaced out, 51 names take 253
    // and a 52nd would make 258.
    const typed = Array.from({ length: 64 }, () => 'abc').join(',')
    expect(stored(typed)).toBe(Array.from({ length: 51 }, () => 'abc').join(', '))
  })
})

describe('as a CSS value', () => {
  it.each([
    ['', 'system-ui, sans-serif'],
    ["'Noto Sans', Inter", '"Noto Sans", "Inter", system-ui, sans-serif'],
    ['Inter, Monospace', '"Inter", monospace'],
    ['A"b"', '"A\\"b\\"", system-ui, sans-serif'],
    ['</style>', '"\\3c /style>", system-ui, sans-serif'],
  ])('%j becomes %j', (text, expected) => {
    expect(cssFontFamilyStyleValue(text)).toBe(expected)
  })

  it('puts a monospaced face before the Chinese ones, which have Latin letters of their own', () => {
    const fallback =
      'ui-monospace, "JetBrains Mono Variable", "MiSans", "PingFang SC", "Hiragino Sans GB", "Microsoft YaHei UI", "Noto Sans SC", monospace'
    expect(cssCodeFontFamilyStyleValue('')).toBe(fallback)
    expect(cssCodeFontFamilyStyleValue('Menlo')).toBe(`"Menlo", ${fallback}`)
    expect(cssCodeFontFamilyStyleValue('Menlo, monospace')).toBe(`"Menlo", ${fallback}`)
    // Standing alone, monospace is the user's choice and stays in front.
    expect(cssCodeFontFamilyStyleValue('Monospace')).toMatch(/^monospace, /)
  })
})
