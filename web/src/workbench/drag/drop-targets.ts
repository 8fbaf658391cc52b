/** Where a drop at a point would land: in a gap of a strip, on a part of a group, or on an edge of the workbench. */
import { clamp } from '@vueuse/core'
import { ROOT_BOTTOM_SPLIT_RATIO } from '../placing'
import { WORKBENCH_ROOT_DROP_ID } from '../tree'
import type { DropZone } from '../types'
import { contains, queryHeaders, queryScroller, querySlots, queryTabs, visibleBox } from './markers'
import type { ViewportRect, WorkbenchDropTarget } from './state'

/**
 * Measured inwards from the workbench's left, right and bottom edges; inside this band the whole
 * workbench is split rather than the group under the pointer.
 */
const ROOT_EDGE_BAND_PX = 16
/** The height of the upper headers, which take drops themselves. */
const ROOT_TOP_CLEARANCE_PX = 42
/**
 * The outer quarter on each side of a group splits it, which leaves the middle half in both
 * directions for joining it.
 */
const SLOT_EDGE_SHARE = 0.25
const SCROLLER_AUTOSCROLL_EDGE_PX = 32
const SCROLLER_AUTOSCROLL_STEP_PX = 12

/** What a drag knows of the layout. */
export interface DragLayout {
  isMobile: () => boolean
  getGroupTabIds: (groupId: string) => readonly string[]
  isTabPinned: (tabId: string) => boolean
}

/** One step of scrolling. Positions are worked out as they will be after it, and then it is applied. */
export interface ScrollStep {
  delta: number
  apply: () => void
}

const NO_SCROLL: ScrollStep = { delta: 0, apply: () => {} }

/** The step by which a pointer near an end of an overflowing strip scrolls it. Pinned tabs stand outside the strip. */
export function readHeaderAutoScroll(header: Element, x: number, pinned: boolean): ScrollStep {
  // Without a scroller, as for a pinned drag, nothing scrolls and the line is not held inside a
  // strip.
  const scroller = pinned ? null : queryScroller(header)
  if (!scroller || scroller.scrollWidth <= scroller.clientWidth) return NO_SCROLL
  const { left, right } = scroller.getBoundingClientRect()
  const offset = scroller.scrollLeft
  let next = offset
  if (x >= left && x < left + SCROLLER_AUTOSCROLL_EDGE_PX) {
    // Both ends are clamped, so the last step may be shorter than the full one and delta tells the
    // real distance.
    next = Math.max(0, offset - SCROLLER_AUTOSCROLL_STEP_PX)
  } else if (x <= right && x > right - SCROLLER_AUTOSCROLL_EDGE_PX) {
    next = Math.min(scroller.scrollWidth - scroller.clientWidth, offset + SCROLLER_AUTOSCROLL_STEP_PX)
  }
  // At the end of its reach the strip has no step left, and delta must be 0 or the line would be
  // drawn beside its gap.
  if (next === offset) return NO_SCROLL
  return {
    delta: next - offset,
    apply() {
      scroller.scrollLeft = next
    },
  }
}

function insertionLine(x: number, beside: DOMRect, inset: number): ViewportRect {
  // The line is two pixels wide and centred on x. The inset shortens it at both ends, but never
  // below 16 pixels: a box 20 high with an inset of 4 would give 12, and gets 16.
  return { left: x - 1, top: beside.top + inset, width: 2, height: Math.max(16, beside.height - 2 * inset) }
}

/** Where the first tab of a header would begin, among the pinned ones or among the others. */
function startOfTabs(header: Element, headerBox: DOMRect, pinned: boolean): number {
  // An unpinned tab begins behind the pinned zone if one is visible, else at a scroller that is
  // set in from the header's edge. A pinned tab skips both and begins behind the prefix buttons,
  // or near the header's left edge.
  if (!pinned) {
    const pinnedZone = visibleBox(header.querySelector('[data-workbench-pinned-zone]'))
    if (pinnedZone) return pinnedZone.right + 4
    const scroller = queryScroller(header)?.getBoundingClientRect()
    if (scroller && scroller.left > headerBox.left) return scroller.left + 4
  }
  const prefixNav = visibleBox(header.querySelector('[data-workbench-prefix-nav]'))
  return prefixNav ? prefixNav.right + 4 : headerBox.left + 12
}

interface HeaderDrop {
  x: number
  pinned: boolean
  layout: DragLayout
}

/**
 * Finds the gap among the tabs of the dragged tab's own sort, pinned or not, and turns it into an
 * index in the group's whole list. This relies on pinned tabs coming first in that list.
 */
function computeHeaderInsert(
  header: Element,
  groupId: string,
  { x, pinned, layout }: HeaderDrop,
  delta: number,
) {
  const tabIds = layout.getGroupTabIds(groupId)
  const pinnedCount = tabIds.filter(layout.isTabPinned).length
  // With one pinned tab out of three, a pinned drop may take index 0 or 1, and any other drop 1 to
  // 3, so neither sort can land among the other.
  const [lowest, highest] = pinned ? [0, pinnedCount] : [pinnedCount, tabIds.length]

  const scroller = pinned ? undefined : queryScroller(header)?.getBoundingClientRect()
  // Holds the line inside the visible strip when its tab is scrolled partly out of view. A strip
  // of 4 pixels or less leaves no range between the two limits, so there x stays as it is.
  const keepInView = (lineX: number) =>
    scroller && scroller.width > 4 ? clamp(lineX, scroller.left + 2, scroller.right - 2) : lineX

  const boxes = queryTabs(header, pinned, layout.isTabPinned).map((tab) => tab.getBoundingClientRect())
  const last = boxes.at(-1)
  if (!last) {
    const headerBox = header.getBoundingClientRect()
    // No tab of this sort is shown, so there is no box to measure from: the header gives the
    // height, and the lowest allowed index is the only sensible gap.
    return { insertIndex: lowest, rect: insertionLine(startOfTabs(header, headerBox, pinned), headerBox, 6) }
  }
  const index = boxes.findIndex(({ left, width }) => left + width / 2 > x)
  const next = boxes[index]
  // When no middle lies to the right of the pointer, findIndex gives -1 and next is undefined,
  // which means the gap behind the last tab. The scroll step is still to come and will shift that
  // tab by delta, so the line is drawn where its edge will be.
  if (!next) return { insertIndex: highest, rect: insertionLine(keepInView(last.right - delta), last, 4) }
  return {
    insertIndex: Math.min(highest, lowest + index),
    rect: insertionLine(keepInView(next.left - delta), next, 4),
  }
}

export interface DropProbe extends HeaderDrop {
  y: number
  /** The group that a dragged tab comes from. */
  sourceGroupId?: string
}

/**
 * The source group's own header is passed over, because a tab above its own strip is reordered
 * there and not dropped. A drag from outside has no source group, so for it every visible header
 * counts.
 */
function resolveOtherHeaderTarget(probe: DropProbe): WorkbenchDropTarget | null {
  for (const header of queryHeaders()) {
    const groupId = header.dataset.workbenchHeaderGroupId
    const box = visibleBox(header)
    if (!groupId || groupId === probe.sourceGroupId || !box || !contains(box, probe.x, probe.y)) continue
    // The order matters: the boxes are measured before the strip moves, with delta making up for
    // the move. Applied first, the step would be counted twice. Resolving a point therefore has a
    // side effect, and each call near an end scrolls once more.
    const scroll = readHeaderAutoScroll(header, probe.x, probe.pinned)
    const place = computeHeaderInsert(header, groupId, probe, scroll.delta)
    scroll.apply()
    return { groupId, zone: 'center', ...place, isInsertionLine: true }
  }
  return null
}

/** The part of a box that a new group on that side would take; `firstShare` is what the left or upper half has. */
function zoneRect({ left, top, width, height }: DOMRect, zone: DropZone, firstShare = 0.5): ViewportRect {
  // The two sides of a split share one boundary and fill the box together: at a width of 500 and
  // the default share, left covers 0 to 250 and right 250 to 500.
  switch (zone) {
    case 'left':
      return { left, top, width: width * firstShare, height }
    case 'right':
      return { left: left + width * firstShare, top, width: width * (1 - firstShare), height }
    case 'top':
      return { left, top, width, height: height * firstShare }
    case 'bottom':
      return { left, top: top + height * firstShare, width, height: height * (1 - firstShare) }
    case 'center':
      return { left, top, width, height }
  }
}

function resolveRootTarget(x: number, y: number): WorkbenchDropTarget | null {
  const root = visibleBox(document.querySelector('.workbench-root'))
  // Just below the top the root takes no drops, so the headers and the upper rim of the groups
  // keep theirs even at the far left and right.
  if (!root || !contains(root, x, y) || y <= root.top + ROOT_TOP_CLEARANCE_PX) return null
  const edge = (zone: DropZone, firstShare?: number) => ({
    groupId: WORKBENCH_ROOT_DROP_ID,
    zone,
    rect: zoneRect(root, zone, firstShare),
  })
  // The bottom is asked first, so a point in a lower corner splits below everything and not to the
  // side.
  if (y >= root.bottom - ROOT_EDGE_BAND_PX) return edge('bottom', ROOT_BOTTOM_SPLIT_RATIO)
  if (x <= root.left + ROOT_EDGE_BAND_PX) return edge('left')
  return x >= root.right - ROOT_EDGE_BAND_PX ? edge('right') : null
}

/**
 * Works in shares of the box, which must have a width and height above zero; visibleBox sees to
 * that. The sides are asked before top and bottom, so in a box of 500 by 760 a point at 100 across
 * and 20 down is 0.2 across and gives "left".
 */
function zoneAt(box: DOMRect, x: number, y: number): DropZone {
  const across = (x - box.left) / box.width
  const down = (y - box.top) / box.height
  if (across < SLOT_EDGE_SHARE) return 'left'
  if (across > 1 - SLOT_EDGE_SHARE) return 'right'
  if (down < SLOT_EDGE_SHARE) return 'top'
  return down > 1 - SLOT_EDGE_SHARE ? 'bottom' : 'center'
}

function resolveSlotOrRootDropTarget({ x, y, layout, sourceGroupId }: DropProbe): WorkbenchDropTarget | null {
  const slots = querySlots().flatMap((slot) => {
    const box = visibleBox(slot)
    const { workbenchSlotGroupId: groupId, workbenchEmptySlot } = slot.dataset
    return box && groupId ? [{ box, groupId, isEmpty: workbenchEmptySlot === 'true' }] : []
  })
  // Empty slots don't count: with a single filled group the root's edges stay inactive, and the
  // group's own sides take the drop.
  const isSplit = slots.filter(({ isEmpty }) => !isEmpty).length > 1
  const rootTarget = isSplit && !layout.isMobile() ? resolveRootTarget(x, y) : null
  if (rootTarget) return rootTarget

  // Boxes include their edges, so on the boundary that two groups share the first one in page
  // order wins.
  const slot = slots.find(({ box }) => contains(box, x, y))
  if (!slot) return null
  const { box, groupId, isEmpty } = slot
  const isSource = groupId === sourceGroupId
  // Splitting a group by its only tab would leave nothing behind in it. The zone is then forced to
  // the center, which for the source group means no target.
  const wouldEmptyGroup = isSource && layout.getGroupTabIds(groupId).length <= 1
  const zone = layout.isMobile() || isEmpty || wouldEmptyGroup ? 'center' : zoneAt(box, x, y)
  return isSource && zone === 'center' ? null : { groupId, zone, rect: zoneRect(box, zone) }
}

/**
 * Headers go first, and only a point over none of them, or over the source's own, falls through to
 * the root's edges and the groups.
 */
export const resolveDropTarget = (probe: DropProbe) =>
  resolveOtherHeaderTarget(probe) ?? resolveSlotOrRootDropTarget(probe)
