import { useEventListener } from '@vueuse/core'
import { ref, watch } from 'vue'
import type { ToastRecord } from './store'

const GAP = 8

/** How far the toasts stand below their place, off the control that was used last: after a failure, it tries again. */
export function useGiveWay(list: () => HTMLElement | undefined, toasts: readonly ToastRecord[]) {
  const shift = ref(0)
  let used: HTMLElement | undefined

  function place() {
    if (toasts.length === 0) return
    const stack = list()?.getBoundingClientRect()
    const control = used?.getBoundingClientRect()
    if (!stack || !control) return
    const top = stack.top - shift.value
    const isBeside = control.right <= stack.left || control.left >= stack.right
    const isCovered = !isBeside && control.bottom > top && control.top < top + stack.height
    const hasRoom = control.bottom + GAP + stack.height <= window.innerHeight
    shift.value = isCovered && hasRoom ? control.bottom + GAP - top : 0
  }

  useEventListener(document, 'focusin', ({ target }) => {
    // A row or a pane that has the focus is no control.
    if (!(target instanceof HTMLElement) || target.tabIndex < 0 || list()?.contains(target)) return
    used = target
    place()
  })
  watch(() => [...toasts], place, { flush: 'post' })
  return shift
}
