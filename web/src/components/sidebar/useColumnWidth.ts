import { computed } from 'vue'
import { useI18n } from 'vue-i18n'
import { clamp } from '@vueuse/core'
import { useColumnResize } from '@/composables/useColumnResize'
import { useSettingsStore } from '@/store/settings'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'

const MAX_WIDTH = 480
/** The width that the labels of the column need in each language, at the usual size of the text. */
const BASE_WIDTHS: Record<string, number> = { ja: 344, zh: 256 }
const USUAL_FONT_SIZE_PX = 16

export const minWidthFor = (locale: string, fontSizePx: number) =>
  Math.ceil((BASE_WIDTHS[locale] ?? 304) * Math.max(1, fontSizePx / USUAL_FONT_SIZE_PX))

/** The column's width: as it was dragged, within what its texts need. */
export function useColumnWidth() {
  const { locale } = useI18n()
  const settings = useSettingsStore()
  const workbench = useWorkspaceTabsStore()

  const minWidth = computed(() => minWidthFor(locale.value, settings.uiFontSizePx))
  const allowed = (width: number) => clamp(width, minWidth.value, MAX_WIDTH)
  const effectiveWidth = computed(() => allowed(workbench.sidebarWidth))

  function resize(width: number) {
    workbench.sidebarWidth = allowed(width)
  }
  const { isResizing, startResize } = useColumnResize(effectiveWidth, resize)
  return { effectiveWidth, minWidth, maxWidth: MAX_WIDTH, isResizing, startResize, resize }
}
