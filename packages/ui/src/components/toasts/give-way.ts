import { useEventListener, useIntervalFn } from '@vueuse/core'
import { nextTick, ref, watch } from 'vue'
import type { ToastRecord } from './store'

const GAP = 8
const REACH = 64
const CHECK_MS = 500
const FIELDS = 'input, textarea, select, [contenteditable=true]'
const CONTROLS = `a[href], button, ${FIELDS}, [tabindex="0"], [role^=menuitem], [role=option]`

/** What it costs to cover a control. */
const COSTS = { usedLast: 10_000, trapped: 100, partly: 10, other: 1 }

interface Scroller {
  up: number
  down: number
  top: number
  bottom: number
}

/** A control under the toasts' column, and how far scrolling can move it. */
interface Obstacle {
  box: DOMRect
  isUsed: boolean
  /** A field that begins beside the toasts can be pressed there, though they hide some of its text. */
  isPartly: boolean
  scroll?: Scroller
}

/** Finds what an element scrolls in. Neighbours have the same answer, so it is looked for once. */
function createScrollFinder() {
  const known = new Map<Element, Scroller | undefined>()
  function find(element: Element): Scroller | undefined {
    const { position, overflowY } = getComputedStyle(element)
    if (position === 'fixed' || position === 'sticky') return undefined
    const down = element.scrollTop
    const up = element.scrollHeight - element.clientHeight - down
    if (!/auto|scroll/.test(overflowY) || up + down <= 0) return scrollOf(element.parentElement)
    const { top, bottom } = element.getBoundingClientRect()
    return { up, down, top, bottom }
  }
  function scrollOf(element: Element | null): Scroller | undefined {
    if (!element) return undefined
    if (!known.has(element)) known.set(element, find(element))
    return known.get(element)
  }
  return find
}

/** What a toast between these heights costs the user because of the control. */
function costOf({ box, isUsed, isPartly, scroll }: Obstacle, top: number, bottom: number) {
  if (box.top >= bottom || box.bottom <= top) return 0
  if (isUsed) return COSTS.usedLast
  const comesOutAbove = scroll && scroll.up >= box.bottom - top && top - box.height >= scroll.top
  const comesOutBelow = scroll && scroll.down >= bottom - box.top && bottom + box.height <= scroll.bottom
  if (comesOutAbove || comesOutBelow) return COSTS.other
  return isPartly ? COSTS.partly : COSTS.trapped
}

/**
 * The room above each toast, so that they cover no control. If that is impossible, they cover what can be scrolled out
 * from under them, and never the control that was used last: after a failure, it is the one that tries again.
 */
export function useGiveWay(list: () => HTMLElement | undefined, toasts: readonly ToastRecord[]) {
  const rooms = ref<number[]>([])
  const tops = new WeakMap<Element, number>()
  let used: Element | undefined

  /** The controls that the toasts' column hides, without those that are out of reach anyway. */
  function obstaclesFor(stack: HTMLElement): Obstacle[] {
    const { left } = stack.getBoundingClientRect()
    const scrollOf = createScrollFinder()
    return [...document.querySelectorAll(CONTROLS)].flatMap((control) => {
      if (stack.contains(control) || control.closest('[inert], [aria-hidden=true]')) return []
      if (!control.checkVisibility({ opacityProperty: true, contentVisibilityAuto: true })) return []
      const box = control.getBoundingClientRect()
      // A row that begins well to the left can be pressed there.
      const isPartly = box.left <= left - REACH
      if (box.height === 0 || box.right <= left || (isPartly && !control.matches(FIELDS))) return []
      const scroll = scrollOf(control)
      if (scroll && (box.bottom <= scroll.top || box.top >= scroll.bottom)) return []
      return { box, isUsed: control === used, isPartly, scroll }
    })
  }

  /** The newest toast is at the top. One in use stays where it is, and so does any other that is in nobody's way. */
  function place(isNew = false) {
    const stack = list()
    if (!stack || toasts.length === 0) return
    const first = stack.getBoundingClientRect().top
    const obstacles = obstaclesFor(stack)
    const cards = [...stack.querySelectorAll('.tavro-toast:not(.toast-leave-active)')].map((card) => {
      const { height } = card.getBoundingClientRect()
      const former = tops.get(card)
      const isInUse = card.matches(':hover') || card.contains(document.activeElement)
      const held = isInUse ? former : undefined
      return { card, height, former: isNew ? undefined : former, held }
    })
    const held = cards.flatMap(({ held: top, height }) =>
      top === undefined ? [] : { top, bottom: top + height },
    )
    const others = cards.filter((each) => each.held === undefined)

    let next = first
    let needed = others.reduce((sum, { height }) => sum + height + GAP, -GAP)
    for (const { card, height, former } of others) {
      const costAt = (top: number) =>
        obstacles.reduce((sum, obstacle) => sum + costOf(obstacle, top, top + height), 0)
      const isFree = (top: number) =>
        top >= next &&
        top + needed <= window.innerHeight &&
        held.every((fixed) => top >= fixed.bottom + GAP || top + height + GAP <= fixed.top)
      const below = [...obstacles.map(({ box }) => box.bottom), ...held.map(({ bottom }) => bottom)]
      const places = () => [next, ...below.map((bottom) => bottom + GAP).toSorted((a, b) => a - b)]
      const cheapest = () =>
        [...new Set(former === undefined ? places() : [former, ...places()])]
          .filter(isFree)
          .map((top) => ({ top, cost: costAt(top) }))
          .toSorted((a, b) => a.cost - b.cost)[0]?.top
      const stays = former !== undefined && isFree(former) && costAt(former) < COSTS.trapped
      // Without room for all, the oldest lie on each other at the window's edge.
      const last = Math.max(first, Math.min(next, window.innerHeight - GAP - height))
      const top = stays ? former : (cheapest() ?? last)
      tops.set(card, top)
      next = top + height + GAP
      needed -= height + GAP
    }

    let end = first
    const changed = cards.map(({ card, height }) => {
      const top = tops.get(card)!
      const room = top - end
      end = top + height + GAP
      return room
    })
    if (changed.join() !== rooms.value.join()) rooms.value = changed
  }

  // A control that is disabled while it works loses the focus, so the last one that had it counts.
  useEventListener(document, 'focusin', ({ target }) => {
    if (!(target instanceof Element) || list()?.contains(target)) return
    used = target
    place()
  })
  // Whatever scrolls, opens or loads brings other controls under the toasts.
  const checks = useIntervalFn(place, CHECK_MS, { immediate: false })
  watch(
    () => [...toasts],
    async ({ length }) => {
      checks.pause()
      if (length === 0) return
      checks.resume()
      await nextTick()
      place(true)
    },
  )
  return rooms
}
