import { useEventListener } from '@vueuse/core'
import { nextTick, watch } from 'vue'

/**
 * When a layer over the page closes, the focus returns to where it was before. A button that only the mouse has pressed
 * is no such place, and neither is a menu, which closes when it leads to the layer.
 */
export function useFocusBelow(isCovered: () => boolean) {
  let focused: HTMLElement | null = null
  useEventListener(document, 'focusin', ({ target }) => {
    if (isCovered() || !(target instanceof HTMLElement)) return
    if (target.matches(':focus-visible') && !target.closest('[role="menu"]')) focused = target
  })
  watch(
    isCovered,
    async (covers) => {
      if (covers) return
      await nextTick()
      if (document.activeElement === document.body) focused?.focus({ preventScroll: true })
    },
    { flush: 'sync' },
  )
}
