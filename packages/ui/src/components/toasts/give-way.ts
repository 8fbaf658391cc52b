import { useEventListener } from '@vueuse/core'
import { nextTick, watch } from 'vue'
import type { ToastRecord } from './store'

const GAP = 8

/** Moves the toasts below their place, off the control that was used last: it may be wanted again at once. */
export function useGiveWay(list: () => HTMLElement | undefined, toasts: readonly ToastRecord[]) {
  let shift = 0
  let used: HTMLElement | undefined

  function place() {
    if (toasts.length === 0) return
    const element = list()
    const stack = element?.getBoundingClientRect()
    const control = used?.getBoundingClientRect()
    if (!element || !stack || !control) return
    const top = stack.top - shift
    const isBeside = control.right <= stack.left || control.left >= stack.right
    const isCovered = !isBeside && control.bottom > top && control.top < top + stack.height
    const hasRoom = control.bottom + GAP + stack.height <= window.innerHeight
    shift = isCovered && hasRoom ? control.bottom + GAP - top : 0
    element.style.transform = shift ? `translateY(${shift}px)` : ''
  }

  useEventListener(document, 'focusin', ({ target }) => {
    // A row or a pane that has the focus is no control.
    if (!(target instanceof HTMLElement) || target.tabIndex < 0 || list()?.contains(target)) return
    used = target
    place()
  })
  // Once they are drawn, and not by the template: the list's transition would let them slide there, over the control.
  watch(
    () => [...toasts],
    () => void nextTick(place),
  )
}
