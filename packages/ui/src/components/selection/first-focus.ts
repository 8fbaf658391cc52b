import { promiseTimeout } from '@vueuse/core'
import { injectSelectRootContext } from 'reka-ui'
import { nextTick, readonly, ref, watch } from 'vue'

/** How long a list waits for fonts, which may never arrive without a network. */
const FONTS_LIMIT_MS = 1000
const frame = () => new Promise(requestAnimationFrame)

/**
 * Tells when a select's list may show: not before its sizes are those of the page's own fonts. The first row then
 * gets the focus, the chosen one before all others.
 */
export function useFirstFocus(viewport: () => HTMLElement | undefined) {
  const { open } = injectSelectRootContext()
  const ready = ref(false)

  function focusFirstItem() {
    const list = viewport()
    if (!open.value || !list || list.contains(document.activeElement)) return
    const enabled = '[role="option"]:not([data-disabled])'
    const item =
      list.querySelector<HTMLElement>(`${enabled}[data-state="checked"]`) ??
      list.querySelector<HTMLElement>(enabled)
    if (!item) return
    item.focus({ preventScroll: true })
    // Only the list scrolls, never the page behind it.
    const middle = (list.clientHeight - item.offsetHeight) / 2
    list.scrollTop += item.getBoundingClientRect().top - list.getBoundingClientRect().top - middle
  }

  watch(
    viewport,
    async (list, _before, onCleanup) => {
      ready.value = false
      // While the select is closed, its items are kept outside the document.
      if (!list?.isConnected) return
      let overtaken = false
      onCleanup(() => {
        overtaken = true
      })
      list.getBoundingClientRect()
      if (document.fonts?.status === 'loading') {
        await Promise.race([document.fonts.ready, promiseTimeout(FONTS_LIMIT_MS)])
        await frame()
        await frame()
      }
      if (overtaken) return
      ready.value = true
      await nextTick()
      if (!overtaken) focusFirstItem()
    },
    { immediate: true, flush: 'post' },
  )

  return { ready: readonly(ready), focusFirstItem }
}
