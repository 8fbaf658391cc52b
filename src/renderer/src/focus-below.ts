import { nextTick, watch } from 'vue'

/** When a layer over the page closes, the focus returns to where it was before. */
export function useFocusBelow(isCovered: () => boolean) {
  let focused: Element | null = null
  watch(
    isCovered,
    async (covers) => {
      if (covers) focused = document.activeElement
      else {
        await nextTick()
        const isFree = document.activeElement === document.body
        if (isFree && focused instanceof HTMLElement) focused.focus({ preventScroll: true })
      }
    },
    { flush: 'sync' },
  )
}
