import { useEventListener, useTimeoutFn } from '@vueuse/core'
import { nextTick, ref, watch } from 'vue'
import type { ToastRecord } from './store'

const GAP = 8
const REACH = 64
/** A dialog has opened after the first of these waits, and a page has mostly loaded after the second. */
const SETTLING_MS = [250, 1000]
const FIELDS = 'input, textarea, select'
const CONTROLS = `a[href], button, ${FIELDS}, [tabindex="0"]`

/** What it costs to cover a control. */
const COSTS = { usedLast: 10_000, trapped: 100, other: 1 }

/** A control under the toasts' column, and how far scrolling can move it. */
interface Obstacle {
  box: DOMRect
  isUsed: boolean
  scroll?: { up: number; down: number; top: number; bottom: number }
}

function scrollOf(control: Element): Obstacle['scroll'] {
  for (let element: Element | null = control; element; element = element.parentElement) {
    const { position, overflowY } = getComputedStyle(element)
    if (position === 'fixed' || position === 'sticky') return undefined
    const down = element.scrollTop
    const up = element.scrollHeight - element.clientHeight - down
    if (!/auto|scroll/.test(overflowY) || up + down <= 0) continue
    const { top, bottom } = element.getBoundingClientRect()
    return { up, down, top, bottom }
  }
  return undefined
}

/** What a toast between these heights costs the user because of the control. */
function costOf({ box, isUsed, scroll }: Obstacle, top: number, bottom: number) {
  if (box.top >= bottom || box.bottom <= top) return 0
  if (isUsed) return COSTS.usedLast
  const comesOutAbove = scroll && scroll.up >= box.bottom - top && top - box.height >= scroll.top
  const comesOutBelow = scroll && scroll.down >= bottom - box.top && bottom + box.height <= scroll.bottom
  return comesOutAbove || comesOutBelow ? COSTS.other : COSTS.trapped
}

/**
 * The room above each toast, from the top down, so that they cover no control. If that is impossible, they cover what
 * can be scrolled out from under them, and never the control that was used last: after a failure, it is the one that
 * tries again.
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
    function isUnder(control: Element) {
      const { height: tall, right, left: x } = control.getBoundingClientRect()
      return tall > 0 && right > left && (x > left - REACH || control.matches(FIELDS))
    }
    /** Whether a press at the control's middle would reach it without the toasts. */
    function isInReach(control: Element) {
      const { left: x, top: y, width, height: tall } = control.getBoundingClientRect()
      const hits = document.elementsFromPoint(x + width / 2, y + tall / 2)
      const hit = hits.find((element) => !stack!.contains(element))
      return hit !== undefined && control.contains(hit) && control.checkVisibility({ opacityProperty: true })
    }
    const obstacles = [...new Set([...document.querySelectorAll(CONTROLS), ...(used ? [used] : [])])]
      .filter((control) => !stack.contains(control) && isUnder(control))
      .filter((control) => control === used || isInReach(control))
      .map((control) => ({
        box: control.getBoundingClientRect(),
        isUsed: control === used,
        scroll: scrollOf(control),
      }))

    let next = top
    let needed = heights.reduce((sum, height) => sum + height + GAP, -GAP)
    rooms.value = heights.map((height) => {
      const costAt = (start: number) =>
        obstacles.reduce((sum, obstacle) => sum + costOf(obstacle, start, start + height), 0)
      const place = [next, ...obstacles.map(({ box }) => box.bottom + GAP)]
        // The toasts below need their room, too.
        .filter((start) => start >= next && start + needed <= window.innerHeight)
        .toSorted((a, b) => costAt(a) - costAt(b) || a - b)[0]
      const room = place === undefined ? 0 : place - next
      next += room + height + GAP
      needed -= height + GAP
      return room
    })
  }

  const later = SETTLING_MS.map((wait) => useTimeoutFn(measure, wait, { immediate: false }))
  function place() {
    measure()
    for (const timer of later) timer.start()
  }

  // A control that is disabled while it works loses the focus, so the last one that had it counts.
  useEventListener(document, 'focusin', ({ target }) => {
    if (!(target instanceof Element) || list()?.contains(target)) return
    used = target
    place()
  })
  useEventListener(window, 'resize', place)
  // Scrolling brings other controls under the toasts, which stay while the pointer is on them.
  useEventListener(
    document,
    'scrollend',
    () => {
      if (toasts.length > 0 && !list()?.querySelector(':hover')) measure()
    },
    { capture: true },
  )
  watch(
    () => [...toasts],
    () => nextTick(place),
  )
  return rooms
}
