import { takeFocus } from '@tavro/ui'
import { useEventListener } from '@vueuse/core'
import { nextTick, watch } from 'vue'
import { activePane } from '@/composables/enter-active-tab'
import { focusIsInTextInput } from '@/lib/text-input-owner'

/** When a layer over the workbench closes, one types on where one was: in the active tab, and there in the same field. */
export function useFocusBelow(isCovered: () => boolean) {
  let field: HTMLElement | null = null
  useEventListener(document, 'focusin', ({ target }) => {
    if (isCovered() || !(target instanceof HTMLElement) || !activePane()?.contains(target)) return
    field = focusIsInTextInput() ? target : null
  })
  watch(
    isCovered,
    async (covers) => {
      if (covers) return
      await nextTick()
      const pane = activePane()
      if (!pane?.contains(field) || !takeFocus(field)) takeFocus(pane)
    },
    { flush: 'sync' },
  )
}
