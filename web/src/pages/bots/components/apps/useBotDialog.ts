import { type MaybeRefOrGetter, onDeactivated, ref, shallowReactive, toValue, watch } from 'vue'
import { createGeneration } from '@/utils/generation'

/**
 * A dialog about one thing of one bot. It closes when the tab is put away or shows another bot, so that its answer
 * never goes to the wrong one. `target` stays after closing, for the dialog to fade out with.
 */
export function useBotDialog<Target>(botId: MaybeRefOrGetter<string>) {
  const isOpen = ref(false)
  const loads = createGeneration()

  function setOpen(open: boolean) {
    isOpen.value = open
    loads.advance()
  }

  const dialog = shallowReactive({
    target: undefined as Target | undefined,
    isOpen: () => isOpen.value,
    setOpen,
    /** Begins a load for the dialog. Its answer counts until the next load, or until the dialog closes. */
    beginLoad: loads.supersede,
    show(target: Target) {
      dialog.target = target
      setOpen(true)
    },
    /** Closes the dialog and returns its target; undefined for a second click while the dialog fades out. */
    take(): Target | undefined {
      const target = isOpen.value ? dialog.target : undefined
      setOpen(false)
      return target
    },
  })

  watch(
    () => toValue(botId),
    () => setOpen(false),
  )
  onDeactivated(() => setOpen(false))
  return dialog
}
