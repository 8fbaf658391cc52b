/**
 * Slides a tab along its own strip. The offset goes straight to the element's style, so a move renders nothing; the
 * store is told only when the tab passes a neighbour.
 */
import { clamp } from '@vueuse/core'
import { nextTick } from 'vue'
import { canAnimate, EASE } from '@/utils/attention-motion'
import { type DragLayout, readHeaderAutoScroll } from './drop-targets'
import { queryTabs, tabIdOf } from './markers'

/** How far past a neighbour's middle the tab must be, so that a trembling hand does not swap them to and fro. */
const REORDER_HYSTERESIS_PX = 4
const GLIDE_MS = 160

export interface RailOptions {
  tabId: string
  groupId: string
  pinned: boolean
  /** The distance from the tab's left edge to the pointer. */
  grabOffsetX: number
  layout: DragLayout
  reorder: (index: number) => void
}

/** Where a tab is laid out, whatever transform moves it just now. */
interface Place {
  element: HTMLElement
  left: number
  width: number
}

interface RailLayout {
  dragged: Place
  siblings: Place[]
  desiredLeft: number
}

export function createRail({ tabId, groupId, pinned, grabOffsetX, layout, reorder }: RailOptions) {
  let activeRailEl: HTMLElement | null = null
  let lastClientX = 0

  function clearRailOffset() {
    activeRailEl?.style.removeProperty('--wb-drag-x')
    activeRailEl = null
  }

  function setRailOffset({ dragged, desiredLeft }: RailLayout) {
    if (activeRailEl !== dragged.element) clearRailOffset()
    activeRailEl = dragged.element
    activeRailEl.style.setProperty('--wb-drag-x', `${desiredLeft - dragged.left}px`)
  }

  function computeRailLayout(header: Element, x: number, scrollDelta: number): RailLayout | null {
    const tabs = queryTabs(header, pinned, layout.isTabPinned)
    const track = tabs.find((tab) => tabIdOf(tab) === tabId)?.closest('.workbench-tab-track')
    if (!track) return null
    const trackLeft = track.getBoundingClientRect().left - scrollDelta
    const places = tabs.map((element): Place => {
      const { offsetLeft, offsetWidth } = element
      if (offsetWidth > 0) return { element, left: trackLeft + offsetLeft, width: offsetWidth }
      const { left, width } = element.getBoundingClientRect()
      return { element, left: left - scrollDelta, width }
    })
    const dragged = places.find(({ element }) => tabIdOf(element) === tabId)!
    const first = places[0]!
    const last = places.at(-1)!
    const highest = Math.max(first.left, last.left + last.width - dragged.width)
    return {
      dragged,
      siblings: places.filter((place) => place !== dragged),
      desiredLeft: clamp(x - grabOffsetX, first.left, highest),
    }
  }

  /** The index that the tab has reached; null while that has not changed. */
  function indexReached({ dragged, siblings, desiredLeft }: RailLayout): number | null {
    const tabIds = layout.getGroupTabIds(groupId)
    const current = tabIds.indexOf(tabId)
    if (current < 0) return null
    let target = current
    for (const { element, left, width } of siblings) {
      const index = tabIds.indexOf(tabIdOf(element))
      const middle = left + width / 2
      if (index > current && desiredLeft + dragged.width > middle + REORDER_HYSTERESIS_PX) {
        target = Math.max(target, index)
      } else if (index >= 0 && index < current && desiredLeft < middle - REORDER_HYSTERESIS_PX) {
        target = Math.min(target, index)
      }
    }
    return target === current ? null : target
  }

  /**
   * Call it once the new order is drawn: the tab stays under the pointer, and the passed tabs glide to their places.
   */
  function settle(header: Element, formerLefts: ReadonlyMap<HTMLElement, number>) {
    if (!activeRailEl) return
    const rail = computeRailLayout(header, lastClientX, 0)
    if (!rail) return clearRailOffset()
    setRailOffset(rail)
    for (const { element, left } of rail.siblings) {
      const distance = (formerLefts.get(element) ?? left) - left
      if (Math.abs(distance) <= 0.5 || !canAnimate(element)) continue
      for (const animation of element.getAnimations()) animation.cancel()
      element.animate(
        { transform: [`translateX(${distance}px)`, 'none'] },
        { duration: GLIDE_MS, easing: EASE },
      )
    }
  }

  function updateWithinSourceStrip(header: Element, x: number) {
    lastClientX = x
    const scroll = readHeaderAutoScroll(header, x, pinned)
    const rail = computeRailLayout(header, x, scroll.delta)
    if (!rail) return clearRailOffset()
    const index = indexReached(rail)
    const drawnLeft = ({ element, left }: Place) =>
      element.getAnimations?.().length ? element.getBoundingClientRect().left - scroll.delta : left
    const moving = index === null ? [] : rail.siblings
    const formerLefts = new Map(moving.map((place) => [place.element, drawnLeft(place)]))

    scroll.apply()
    setRailOffset(rail)
    if (index === null) return
    reorder(index)
    void nextTick(() => settle(header, formerLefts))
  }

  return { updateWithinSourceStrip, clearRailOffset }
}
