/*
 * Turns font preferences into CSS variables on a root element. The two normalizers bring a size of
 * unknown type to a whole number of pixels within limits, each with its own minimum and default,
 * and applyTypographyVariables writes sizes that it takes as already normalized.
 */
import { clamp } from '@vueuse/core'
import { cssCodeFontFamilyStyleValue, cssFontFamilyStyleValue } from './font-families'

export type Typography = {
  uiFontFamily: string
  codeFontFamily: string
  uiFontSizePx: number
  codeFontSizePx: number
}

const DEFAULT_UI_FONT_SIZE_PX = 16
const DEFAULT_CODE_FONT_SIZE_PX = 13
const MAX_FONT_SIZE_PX = 20
const MIN_UI_FONT_SIZE_PX = 12
const MIN_CODE_FONT_SIZE_PX = 11

export const normalizeUiFontSizePx = (size: unknown) =>
  normalizeFontSizePx(size, MIN_UI_FONT_SIZE_PX, DEFAULT_UI_FONT_SIZE_PX)
export const normalizeCodeFontSizePx = (size: unknown) =>
  normalizeFontSizePx(size, MIN_CODE_FONT_SIZE_PX, DEFAULT_CODE_FONT_SIZE_PX)

function normalizeFontSizePx(value: unknown, smallest: number, fallback: number): number {
  // An empty string and null convert to 0, and "12px" to NaN; the check below sends them all to
  // the default.
  const size = Number(value)
  if (!Number.isFinite(size) || size <= 0) return fallback
  // Rounding comes first, so 11.6 counts as 12; 25 is lowered to 20.
  return clamp(Math.round(size), smallest, MAX_FONT_SIZE_PX)
}

/** Sets the font variables. One at its default is removed, so that the style sheet's own value holds. */
export function applyTypographyVariables(root: HTMLElement, typography: Typography) {
  const { uiFontFamily, codeFontFamily, uiFontSizePx, codeFontSizePx } = typography
  const uiFont = cssFontFamilyStyleValue(uiFontFamily)
  const codeFont = cssCodeFontFamilyStyleValue(codeFontFamily)
  // An empty font family makes its && expression empty too. An interface size of 17 gives "17px",
  // and 16 gives an empty value.
  const variables = {
    '--tavro-ui-font-family': uiFont,
    '--tavro-code-font-family': codeFont,
    '--font-sans': uiFontFamily && uiFont,
    '--chat-user-text-font': uiFontFamily && uiFont,
    '--font-mono': codeFontFamily && codeFont,
    '--tavro-ui-font-size': uiFontSizePx === DEFAULT_UI_FONT_SIZE_PX ? '' : `${uiFontSizePx}px`,
    '--tavro-code-font-size': `${codeFontSizePx}px`,
  }
  // An empty value removes the property.
  for (const [name, value] of Object.entries(variables)) root.style.setProperty(name, value)
}
