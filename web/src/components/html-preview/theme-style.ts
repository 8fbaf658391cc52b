/** Makes a page that has no styles of its own look like the application. The page's own rules come later, and win. */
import type { useSettingsStore } from '@/store/settings'

export type PreviewSettings = Pick<
  ReturnType<typeof useSettingsStore>,
  'resolvedColorMode' | 'uiFontStack' | 'uiFontSizePx' | 'codeFontFamily' | 'codeFontStack' | 'codeFontSizePx'
>

const DEFAULT_UI_FONT_SIZE_PX = 16
const DEFAULT_CODE_FONT_SIZE_PX = 13

/**
 * Reads the application's colours at the time of the call, so a later change of theme shows only
 * once the style is built again.
 */
export function buildThemeStyle(settings: PreviewSettings): string {
  const root = getComputedStyle(document.documentElement)
  // Custom properties can come with surrounding spaces, and an undefined one reads as an empty
  // text; trimming lets both cases reach the fallback.
  const color = (name: string, fallback: string) =>
    root.getPropertyValue(`--color-${name}`).trim() || fallback
  const text = color('foreground', 'inherit')
  const border = color('border', 'currentColor')
  // The default of 16 becomes 14 in the preview, while any other size is taken as it is: 18 gives
  // 18px.
  const fontSize = settings.uiFontSizePx === DEFAULT_UI_FONT_SIZE_PX ? 14 : settings.uiFontSizePx
  const rules = [
    `:root { color-scheme: ${settings.resolvedColorMode} }`,
    `html, body { color: ${text}; background-color: ${color('surface-editor', 'transparent')} }`,
    `html, body { font-family: ${settings.uiFontStack}; font-size: ${fontSize}px; line-height: 1.6 }`,
    'body { margin: 16px }',
    `a { color: ${text} }`,
    `hr { border-color: ${border} }`,
    `code, pre { background-color: ${color('accent', 'transparent')}; color: ${text} }`,
    settings.codeFontFamily && `code, pre { font-family: ${settings.codeFontStack} }`,
    settings.codeFontSizePx !== DEFAULT_CODE_FONT_SIZE_PX &&
      `pre { font-size: ${settings.codeFontSizePx}px }`,
    `blockquote { color: ${color('muted-foreground', 'inherit')}; border-left: 3px solid ${border} }`,
    'blockquote { padding-left: 12px; margin-left: 0 }',
    `::selection { background-color: ${color('accent', 'rgba(127,127,127,0.3)')} }`,
  ]
  // Drops the conditional rules that don't apply: an empty font family leaves an empty text, and
  // the default code size of 13 leaves false.
  return `<style>${rules.filter(Boolean).join('\n')}</style>`
}
