import { useEventListener } from '@vueuse/core'
import { nextTick, ref, watch } from 'vue'
import type { ToastRecord } from './store'

const GAP = 8

/**
 * How far the toasts start below their place, so that none lies on the control that somebody uses: after a failure it is
 * the one that tries again. A control that leaves no room below it, such as an editor, is no obstacle.
 */
export function useGiveWay(list: () => HTMLElement | undefined, toasts: readonly ToastRecord[]) {
  const offset = ref(0)
  let used: Element | undefined

  function measure() {
    const stack = list()?.getBoundingClientRect()
    const control = used?.getBoundingClientRect()
    offset.value = stack && control ? roomAbove(stack, control) : 0
  }

  function roomAbove(stack: DOMRect, control: DOMRect) {
    const top = stack.top - offset.value
    const bottom = top + stack.height
    const isCovered = control.top < bottom && control.bottom > top && control.right > stack.left
    const moved = control.bottom + GAP - top
    return isCovered && control.height > 0 && bottom + moved <= window.innerHeight ? moved : 0
  }

  // A control that is disabled while it works loses the focus, so the last one that had it counts.
  useEventListener(document, 'focusin', ({ target }) => {
    if (!(target instanceof Element) || list()?.contains(target)) return
    used = target
    measure()
  })
  watch(
    () => [...toasts],
    () => nextTick(measure),
  )
  return offset
}
