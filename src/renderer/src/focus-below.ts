import { takeFocus } from '@tavro/ui'
import { useEventListener } from '@vueuse/core'
import { nextTick, watch } from 'vue'
import { activePane } from '@/composables/enter-active-tab'

const PANE = '[role="tabpanel"]'

/**
 * When a layer over the workbench closes, one goes on where one was. A button that only the mouse has pressed is no such
 * place, nor is a menu, which closes when it leads to the layer, nor what stands in another tab than the active one.
 */
export function useFocusBelow(isCovered: () => boolean) {
  let place: HTMLElement | null = null
  useEventListener(document, 'focusin', ({ target }) => {
    if (isCovered() || !(target instanceof HTMLElement) || target.closest('[role="menu"]')) return
    if (target.matches(':focus-visible')) place = target
    else if (target.closest(PANE)) place = null
  })
  watch(
    isCovered,
    async (covers) => {
      if (covers) return
      await nextTick()
      const pane = activePane()
      const isLeft = !place || ![null, pane].includes(place.closest<HTMLElement>(PANE))
      if (isLeft || !takeFocus(place)) takeFocus(pane)
    },
    { flush: 'sync' },
  )
}
