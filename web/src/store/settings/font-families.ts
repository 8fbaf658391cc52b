/** Converts font families between the user's text, the stored form, and the value of a CSS font-family. */
export const DEFAULT_UI_FONT_FAMILY = 'system-ui, sans-serif'
export const DEFAULT_CODE_FONT_FAMILY = 'ui-monospace, monospace'
export const MAX_FONT_FAMILY_INPUT_LENGTH = 256

const CSS_GENERIC_FONT_FAMILIES = [
  'serif',
  'sans-serif',
  'monospace',
  'cursive',
  'fantasy',
  'system-ui',
  'ui-serif',
  'ui-sans-serif',
  'ui-monospace',
  'ui-rounded',
  'emoji',
  'math',
  'fangsong',
]

const CODE_FONT_CJK_FALLBACK = [
  'MiSans',
  'PingFang SC',
  'Hiragino Sans GB',
  'Microsoft YaHei UI',
  'Noto Sans SC',
]

/**
 * Chromium doesn't know ui-monospace, and the Chinese faces have Latin letters of their own, which are not
 * monospaced: the face that comes with the page must stand before them.
 */
const CODE_FONT_FALLBACK = [
  'ui-monospace',
  '"JetBrains Mono Variable"',
  ...CODE_FONT_CJK_FALLBACK.map((family) => `"${family}"`),
  'monospace',
]

/** The stored form; empty when the text means the default. */
export function normalizeStoredFontFamilyInput(text: unknown, fallback: string): string {
  const families = normalizeFontFamilyInput(text)
  return ['default', fallback].includes(families.toLowerCase()) ? '' : families
}

export function normalizeFontFamilyInput(text: unknown): string {
  if (typeof text !== 'string') return ''
  const cut = text.slice(0, MAX_FONT_FAMILY_INPUT_LENGTH).replace(/[\uD800-\uDBFF]$/, '')
  const families = splitFontFamilyList(cut.replace(/[\r\n\f]+/g, ' ')).filter(
    (family) => !isUnterminated(family),
  )
  let kept = families[0] ?? ''
  for (const family of families.slice(1)) {
    const longer = `${kept}, ${family}`
    if (longer.length > MAX_FONT_FAMILY_INPUT_LENGTH) break
    kept = longer
  }
  return kept
}

function isUnterminated(family: string) {
  const quote = family[0]
  return (quote === '"' || quote === "'") && (family.length === 1 || !family.endsWith(quote))
}

/** Commas and semicolons part the families, except within quotes and after a backslash. */
export function splitFontFamilyList(text: string): string[] {
  const families: string[] = []
  let family = ''
  let quote = ''
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!
    if (character === '\\') {
      family += text.slice(index, index + 2)
      index++
    } else if (!quote && (character === ',' || character === ';')) {
      families.push(family)
      family = ''
    } else {
      if (character === quote) quote = ''
      else if (!quote && (character === '"' || character === "'")) quote = character
      family += character
    }
  }
  return [...families, family].map((each) => each.trim()).filter(Boolean)
}

export function cssFontFamilyStyleValue(text: unknown): string {
  const families = cssFamilies(text, DEFAULT_UI_FONT_FAMILY)
  const hasGeneric = families.some((family) => CSS_GENERIC_FONT_FAMILIES.includes(family))
  return (hasGeneric ? families : [...families, DEFAULT_UI_FONT_FAMILY]).join(', ')
}

export function cssCodeFontFamilyStyleValue(text: unknown): string {
  const families = cssFamilies(text, DEFAULT_CODE_FONT_FAMILY)
  // A "monospace" at the end of several is only a fallback, and the faces made for Chinese text come before it.
  if (families.length > 1 && families.at(-1) === 'monospace') families.pop()
  return [...new Set([...families, ...CODE_FONT_FALLBACK])].join(', ')
}

const cssFamilies = (text: unknown, fallback: string) =>
  splitFontFamilyList(normalizeStoredFontFamilyInput(text, fallback)).flatMap((family) => {
    const name = family.replace(/^(["'])(.*)\1$/, '$2').trim()
    if (!name) return []
    const keyword = name.toLowerCase()
    return CSS_GENERIC_FONT_FAMILIES.includes(keyword) ? keyword : `"${escapeCssString(name)}"`
  })

/** The value also goes into the style element of a preview, which "<" could end. */
const escapeCssString = (text: string) => text.replace(/["\\]/g, '\\$&').replaceAll('<', '\\3c ')
