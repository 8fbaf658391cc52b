import { useEventListener, useTimeoutFn } from '@vueuse/core'
import { nextTick, ref, watch } from 'vue'
import type { ToastRecord } from './store'

const GAP = 8
const REACH = 64
const SETTLING_MS = 1000
const CONTROLS = 'a[href], button, input, textarea, select, [tabindex="0"]'

/**
 * The room above each toast, from the top down, so that they cover no control: each takes the next free place. If that is
 * impossible, they leave at least the control free that was used last: after a failure, it is the one that tries again.
 */
export function useGiveWay(list: () => HTMLElement | undefined, toasts: readonly ToastRecord[]) {
  const rooms = ref<number[]>([])
  let used: Element | undefined

  function measure() {
    const stack = list()
    if (!stack || toasts.length === 0) {
      rooms.value = []
      return
    }
    const { top, left } = stack.getBoundingClientRect()
    const heights = [...stack.querySelectorAll('.tavro-toast:not(.toast-leave-active)')].map(
      (card) => card.getBoundingClientRect().height,
    )

    /** Whether the toasts' column hides a control. A row that begins well to its left can be pressed there. */
    const isUnder = ({ height: tall, right, left: x }: DOMRect) =>
      tall > 0 && right > left && x > left - REACH
    /** Whether a press at the control's middle would reach it without the toasts. */
    function isInReach(control: Element) {
      const { left: x, top: y, width, height: tall } = control.getBoundingClientRect()
      const hits = document.elementsFromPoint(x + width / 2, y + tall / 2)
      const hit = hits.find((element) => !stack!.contains(element))
      return hit !== undefined && control.contains(hit) && control.checkVisibility({ opacityProperty: true })
    }
    const boxOf = (control: Element) => control.getBoundingClientRect()
    const usedBoxes = used ? [boxOf(used)].filter(isUnder) : []
    const boxes = [...document.querySelectorAll(CONTROLS)]
      .filter((control) => !stack.contains(control) && isUnder(boxOf(control)) && isInReach(control))
      .map(boxOf)
      .concat(usedBoxes)

    function roomsBetween(obstacles: DOMRect[]) {
      let next = top
      const found: number[] = []
      for (const height of heights) {
        const place = [next, ...obstacles.map(({ bottom }) => bottom + GAP)]
          .filter((start) => start >= next && start + height <= window.innerHeight)
          .toSorted((a, b) => a - b)
          .find((start) => !obstacles.some((box) => box.top < start + height && box.bottom > start))
        if (place === undefined) return undefined
        found.push(place - next)
        next = place + height + GAP
      }
      return found
    }
    rooms.value = roomsBetween(boxes) ?? roomsBetween(usedBoxes) ?? []
  }

  // Measure once more for content that is still loading, such as a page just opened.
  const later = useTimeoutFn(measure, SETTLING_MS, { immediate: false })
  function place() {
    measure()
    later.start()
  }

  // A control that is disabled while it works loses the focus, so the last one that had it counts.
  useEventListener(document, 'focusin', ({ target }) => {
    if (!(target instanceof Element) || list()?.contains(target)) return
    used = target
    place()
  })
  useEventListener(window, 'resize', place)
  watch(
    () => [...toasts],
    () => nextTick(place),
  )
  return rooms
}
