/** The user's code font and syntax theme, for the editor and the diff. */
import { computed, onScopeDispose, watch } from 'vue'
import { useSettingsStore } from '@/store/settings'
import { applyEditorTheme } from './highlighting'
import { installMinimapSurface, syncMinimapSurface } from './minimap-surface'
import { monaco } from './monaco'

const LINE_HEIGHT = 1.7

/** A change of theme waits while `isActive` is false. */
export function useEditorLook(isActive: () => boolean = () => true) {
  const settings = useSettingsStore()
  const themeName = computed(() => (settings.isDark ? settings.shikiThemeDark : settings.shikiThemeLight))
  let isThemePending = false
  let frame = 0

  const fontOptions = computed(() => ({
    fontSize: settings.codeFontSizePx,
    fontFamily: settings.codeFontFamily
      ? settings.codeFontStack
      : monaco.editor.EditorOptions.fontFamily.defaultValue,
    lineHeight: Math.round(settings.codeFontSizePx * LINE_HEIGHT),
  }))

  /** To be awaited before a widget is made, which would otherwise flash up in the wrong colours. */
  function prepareTheme() {
    installMinimapSurface(monaco, settings.resolvedColorMode, settings.colorScheme)
    return applyEditorTheme(themeName.value, settings.isDark)
  }

  /** Measures the colours in the next frame, in which the page shows its new ones. */
  function scheduleThemeSync() {
    isThemePending = !isActive()
    if (isThemePending) return
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      syncMinimapSurface(settings.resolvedColorMode, settings.colorScheme)
      void applyEditorTheme(themeName.value, settings.isDark)
    })
  }

  watch([themeName, () => settings.resolvedColorMode, () => settings.colorScheme], scheduleThemeSync)
  watch(isActive, () => {
    if (isThemePending) scheduleThemeSync()
  })
  onScopeDispose(() => cancelAnimationFrame(frame))

  return { fontOptions, prepareTheme }
}
