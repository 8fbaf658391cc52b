import { computed } from 'vue'
import { useI18n } from 'vue-i18n'
import { displayKeyCombo } from '@shared/keyboard-combo'
import { detectPlatform } from '@/lib/keyboard-platform'
import { useKeyboardShortcutsStore } from '@/store/keyboard-shortcuts'

/** The hint for a workbench field that keeps the Tab key: the user's shortcut that leads out of it. */
export function useWayOut() {
  const { t } = useI18n()
  const shortcuts = useKeyboardShortcutsStore()
  return computed(() => {
    const combo = shortcuts.getEffectiveCombo('focus-chat-input')
    return combo && t('chat.wayOut', { keys: displayKeyCombo(combo, detectPlatform()).join(' ') })
  })
}
