import { toast } from '@tavro/ui'
import { useEventListener } from '@vueuse/core'
import { computed, inject, onScopeDispose, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useIsShown } from '@/composables/kept-alive'
import { DesktopWindowKey } from '@/lib/desktop-shell'
import { isModifierKey, type KeyCombo, keyCombosFromEvent } from '@shared/keyboard-combo'
import { detectPlatform } from '@/lib/keyboard-platform'

/** Records every chord while `isWanted`, also those of the native menu. */
export function useChordRecorder(isWanted: () => boolean) {
  const { t } = useI18n()
  const shell = inject(DesktopWindowKey, undefined)
  const isMac = detectPlatform() === 'mac'

  /** The page may be kept alive in the background. */
  const isAttached = useIsShown()
  const isListening = computed(() => isAttached.value && isWanted())

  /** The chord by its physical key, then the one with the character that it typed, if that is another. */
  const recorded = shallowRef<readonly KeyCombo[]>([])
  watch(isListening, (listens) => {
    if (!listens) recorded.value = []
  })

  watch(isListening, pauseMenu, { immediate: true })
  onScopeDispose(() => {
    if (isListening.value) void pauseMenu(false)
  })
  async function pauseMenu(isPaused: boolean) {
    try {
      await shell?.setIgnoreMenuShortcuts(isPaused)
    } catch {
      toast.error(t(`settings.keyboard.dialog.${isPaused ? 'menuPauseFailed' : 'menuRestoreFailed'}`))
    }
  }

  /** A bare Enter or Space on a button presses it. */
  const isForButton = (event: KeyboardEvent) =>
    [' ', 'Enter'].includes(event.key) &&
    !(event.ctrlKey || event.metaKey || event.altKey) &&
    (event.target as Element).closest?.('button') != null

  useEventListener(
    window,
    'keydown',
    (event) => {
      if (!isListening.value || isModifierKey(event.key) || isForButton(event)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      const combos = keyCombosFromEvent(event, isMac)
      if (combos.length > 0) recorded.value = combos
    },
    { capture: true },
  )

  return { isListening, isAttached, recorded }
}
