/** Appearance and typing preferences of this device. They belong to no account or team: signing out changes nothing. */
import { defineStore } from 'pinia'
import { computed, watch } from 'vue'
import { type ColorSchemeId, isColorSchemeId } from '@/constants/color-schemes'
import { type ComposerSendKey, isComposerSendKey } from '@/constants/composer-send-keys'
import { oneOf } from '@/utils/one-of'
import { syncThemeColorWithBackground } from '@/utils/theme-color'
import { type Theme, useResolvedColorMode } from './color-mode'
import { isMermaidTheme, type MermaidTheme } from './diagram-themes'
import {
  cssCodeFontFamilyStyleValue,
  cssFontFamilyStyleValue,
  DEFAULT_CODE_FONT_FAMILY,
  DEFAULT_UI_FONT_FAMILY,
  normalizeStoredFontFamilyInput,
} from './font-families'
import { normalizeShikiTheme, type ShikiThemeVariant } from './highlight-themes'
import { useLanguage } from './language'
import { usePreference } from './preference'
import { applyTypographyVariables, normalizeCodeFontSizePx, normalizeUiFontSizePx } from './typography'

export * from '@/constants/color-schemes'
export * from '@/constants/composer-send-keys'
export * from './diagram-themes'
export { cssCodeFontFamilyStyleValue } from './font-families'
export * from './highlight-themes'

const isTheme = oneOf<Theme>(['system', 'light', 'dark'])
/**
 * Stored values and typed text go through the same function, with the default list bound to it:
 * "system-ui, sans-serif" becomes an empty string.
 */
const normalizeUiFontFamily = (text: unknown) => normalizeStoredFontFamilyInput(text, DEFAULT_UI_FONT_FAMILY)
const normalizeCodeFontFamily = (text: unknown) =>
  normalizeStoredFontFamilyInput(text, DEFAULT_CODE_FONT_FAMILY)

/**
 * Preferences are declared with a function that turns an unusable stored value into a valid one,
 * and watchers carry them to the root element. The watchers with `immediate` and a sync flush run
 * once during set-up and again at the assignment itself, so the page never waits for a render to
 * follow them.
 */
export const useSettingsStore = defineStore('settings', () => {
  const root = document.documentElement
  const { language, setLanguage } = useLanguage()

  const theme = usePreference<Theme>('theme', (stored) => (isTheme(stored) ? stored : 'system'))
  // The call matters beyond its result: it also keeps the `dark` class of the root up to date.
  const resolvedColorMode = useResolvedColorMode(theme)
  const isDark = computed(() => resolvedColorMode.value === 'dark')
  function setTheme(next: Theme) {
    theme.value = next
  }

  const colorScheme = usePreference<ColorSchemeId>('color-scheme', (stored) =>
    isColorSchemeId(stored) ? stored : 'tavro',
  )
  // Thanks to the sync flush, the attribute changes within the callback that setColorScheme hands
  // to the view transition, before the browser captures the new look.
  watch(colorScheme, (id) => root.setAttribute('data-color-scheme', id), { immediate: true, flush: 'sync' })
  function setColorScheme(id: ColorSchemeId) {
    const change = () => {
      colorScheme.value = id
    }
    // Without view transitions the change is made at once. With them the browser runs the callback
    // later, so `colorScheme` still has its old value when this function returns.
    if (!document.startViewTransition) return change()
    // `ready` rejects when a newer transition or a hidden window skips this one. The change itself still happens.
    document.startViewTransition(change).ready.catch(() => {})
  }
  // By the next frame the root has its new class and attribute, whichever of the two values has
  // changed.
  watch([resolvedColorMode, colorScheme], () => requestAnimationFrame(syncThemeColorWithBackground), {
    immediate: true,
  })

  // An empty family stands for the default. uiFontStack and codeFontStack turn it into a complete
  // CSS list.
  const uiFontFamily = usePreference('ui-font-family', normalizeUiFontFamily)
  const codeFontFamily = usePreference('code-font-family', normalizeCodeFontFamily)
  const uiFontSizePx = usePreference('ui-font-size-px', normalizeUiFontSizePx)
  const codeFontSizePx = usePreference('code-font-size-px', normalizeCodeFontSizePx)
  // Gathers the four values, so that a change to one hands over the whole set.
  const typography = computed(() => ({
    uiFontFamily: uiFontFamily.value,
    codeFontFamily: codeFontFamily.value,
    uiFontSizePx: uiFontSizePx.value,
    codeFontSizePx: codeFontSizePx.value,
  }))
  watch(typography, (next) => applyTypographyVariables(root, next), { immediate: true, flush: 'sync' })
  // Normalises before storing: "Inter;; Noto Sans" becomes "Inter, Noto Sans". The field may
  // therefore read back differently from what was typed.
  function setUiFontFamily(text: string) {
    uiFontFamily.value = normalizeUiFontFamily(text)
  }
  function setCodeFontFamily(text: string) {
    codeFontFamily.value = normalizeCodeFontFamily(text)
  }
  function setUiFontSizePx(size: number | string) {
    uiFontSizePx.value = normalizeUiFontSizePx(size)
  }
  function setCodeFontSizePx(size: number | string) {
    codeFontSizePx.value = normalizeCodeFontSizePx(size)
  }

  const shikiThemeLight = usePreference('shiki-theme-light', (stored) => normalizeShikiTheme(stored, 'light'))
  const shikiThemeDark = usePreference('shiki-theme-dark', (stored) => normalizeShikiTheme(stored, 'dark'))
  // An id that is unknown or belongs to the other variant isn't refused but replaced: a dark theme
  // given for "light" stores github-light, and the earlier choice is lost.
  function setShikiTheme(variant: ShikiThemeVariant, id: string) {
    const preference = variant === 'light' ? shikiThemeLight : shikiThemeDark
    preference.value = normalizeShikiTheme(id, variant)
  }

  const mermaidTheme = usePreference<MermaidTheme>('mermaid-theme', (stored) =>
    isMermaidTheme(stored) ? stored : 'auto',
  )
  // An unknown name leaves the current choice alone, whereas an unknown stored one is read as
  // "auto".
  function setMermaidTheme(next: MermaidTheme) {
    if (isMermaidTheme(next)) mermaidTheme.value = next
  }

  const composerSendKey = usePreference<ComposerSendKey>('composer-send-key', (stored) =>
    isComposerSendKey(stored) ? stored : 'enter',
  )
  // Ignores an unknown key in the same way; only a stored one falls back to "enter".
  function setComposerSendKey(next: ComposerSendKey) {
    if (isComposerSendKey(next)) composerSendKey.value = next
  }

  return {
    language,
    setLanguage,
    theme,
    resolvedColorMode,
    isDark,
    setTheme,
    colorScheme,
    setColorScheme,
    uiFontFamily,
    codeFontFamily,
    uiFontSizePx,
    codeFontSizePx,
    uiFontStack: computed(() => cssFontFamilyStyleValue(uiFontFamily.value)),
    codeFontStack: computed(() => cssCodeFontFamilyStyleValue(codeFontFamily.value)),
    defaultUiFontFamily: DEFAULT_UI_FONT_FAMILY,
    defaultCodeFontFamily: DEFAULT_CODE_FONT_FAMILY,
    setUiFontFamily,
    setCodeFontFamily,
    setUiFontSizePx,
    setCodeFontSizePx,
    shikiThemeLight,
    shikiThemeDark,
    setShikiTheme,
    mermaidTheme,
    setMermaidTheme,
    composerSendKey,
    setComposerSendKey,
  }
})
