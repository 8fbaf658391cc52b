import { injectSelectRootContext } from 'reka-ui'
import { ref, watch } from 'vue'

/**
 * True from the moment a select opens until the reader points or types. A list that opens under a resting pointer
 * hears of a move though nothing moved; such events must not take the mark from the chosen row.
 */
export function useOpenHint(viewport: () => HTMLElement | undefined) {
  const { open } = injectSelectRootContext()
  const openHint = ref(false)
  let origin: { x: number; y: number } | undefined

  function clear() {
    openHint.value = false
  }

  watch(
    open,
    (isOpen, _before, onCleanup) => {
      openHint.value = !!isOpen
      origin = undefined
      if (!isOpen) return
      document.addEventListener('keydown', clear, { capture: true })
      onCleanup(() => document.removeEventListener('keydown', clear, { capture: true }))
    },
    { immediate: true },
  )

  function judgeMove(event: PointerEvent) {
    if (!openHint.value) return
    origin ??= { x: event.clientX, y: event.clientY }
    if (event.clientX === origin.x && event.clientY === origin.y) event.preventDefault()
    else clear()
  }

  // Set on the element itself: as an attribute of the template it would draw every row again.
  watch(
    [viewport, openHint],
    ([list, hint], _before, onCleanup) => {
      if (!list) return
      list.toggleAttribute('data-open-hint', hint)
      list.addEventListener('pointermove', judgeMove, { capture: true })
      onCleanup(() => list.removeEventListener('pointermove', judgeMove, { capture: true }))
    },
    { immediate: true, flush: 'post' },
  )

  return openHint
}
