/** The drags that end in a drop: of a tab, and of a row of the sidebar. */
import type { DropZone } from '../types'
import { type DragLayout, resolveDropTarget } from './drop-targets'
import { contains, queryHeaders, visibleBox } from './markers'
import { capturePointer, isPlainPress, type PointerSessionEnd, startPointerSession } from './pointer-session'
import { createRail } from './rail'
import { activeWorkbenchDrag, type WorkbenchDragState, type WorkbenchDropTarget } from './state'

const DRAG_THRESHOLD_PX = 5
const EXTERNAL_DRAG_THRESHOLD_PX = 7
/** How far above and below its header a dragged tab stays on its strip. */
const HEADER_BAND_SLACK_PX = 18

interface DropGestureOptions extends DragLayout {
  event: PointerEvent
  getTitle: () => string
  onDragStateChange: (dragging: boolean) => void
}

type Resolved = Partial<Pick<WorkbenchDragState, 'target' | 'railTab' | 'detachedTabId'>>

interface DropDrag {
  thresholdPx: number
  suppressClickAfterDrag?: boolean
  resolve: (x: number, y: number, isRelease: boolean) => Resolved
  commit: (target: WorkbenchDropTarget) => void
  onEnd?: (reason: PointerSessionEnd) => void
}

function startDropDrag({ event, getTitle, onDragStateChange }: DropGestureOptions, drag: DropDrag) {
  startPointerSession({
    event,
    thresholdPx: drag.thresholdPx,
    suppressClickAfterDrag: drag.suppressClickAfterDrag,
    onStart: () => onDragStateChange(true),
    onMove({ clientX, clientY }) {
      const { target = null, railTab = null, detachedTabId = null } = drag.resolve(clientX, clientY, false)
      // While the tab keeps sliding along its strip, the state has nothing new to draw.
      if (railTab && activeWorkbenchDrag.value?.railTab) return
      activeWorkbenchDrag.value = { title: getTitle(), clientX, clientY, target, railTab, detachedTabId }
    },
    onUp({ clientX, clientY }) {
      const { target } = drag.resolve(clientX, clientY, true)
      if (target) drag.commit(target)
    },
    onEnd(reason) {
      activeWorkbenchDrag.value = null
      drag.onEnd?.(reason)
      onDragStateChange(false)
    },
  })
  // Capture the pointer now: the layer that covers the panes comes with the first move, and a fast one is over a frame
  // already. Losing this capture ends nothing: a reorder moves the pressed element in the page.
  if (event.target instanceof Element) capturePointer(event.target, event.pointerId)
}

export interface TabGestureOptions extends DropGestureOptions {
  tabId: string
  groupId: string
  pinned: boolean
  onActivate: () => void
  onReorderInGroup: (groupId: string, tabId: string, index: number) => void
  onCommitDrop: (tabId: string, groupId: string, zone: DropZone, insertIndex?: number) => void
}

export function startWorkbenchTabPointerGesture(options: TabGestureOptions) {
  const { event, tabId, groupId, pinned } = options
  if (event.button !== 0 || event.ctrlKey) return
  options.onActivate()

  const tabBox =
    event.target instanceof Element && visibleBox(event.target.closest('[data-workbench-tab-id]'))
  const grabOffsetX = tabBox ? event.clientX - tabBox.left : 0
  const currentIndex = () => options.getGroupTabIds(groupId).indexOf(tabId)
  const initialIndex = currentIndex()
  const reorder = (index: number) => options.onReorderInGroup(groupId, tabId, index)
  const rail = createRail({ tabId, groupId, pinned, grabOffsetX, layout: options, reorder })

  function resolve(x: number, y: number, isRelease: boolean): Resolved {
    const header = queryHeaders().find(({ dataset }) => dataset.workbenchHeaderGroupId === groupId)
    const box = visibleBox(header)
    if (header && box && contains(box, x, y, HEADER_BAND_SLACK_PX)) {
      if (!isRelease) rail.updateWithinSourceStrip(header, x)
      return { railTab: { tabId, groupId } }
    }
    rail.clearRailOffset()
    const target = resolveDropTarget({ x, y, pinned, layout: options, sourceGroupId: groupId })
    return { target, detachedTabId: tabId }
  }

  startDropDrag(options, {
    thresholdPx: DRAG_THRESHOLD_PX,
    resolve,
    commit: (target) => options.onCommitDrop(tabId, target.groupId, target.zone, target.insertIndex),
    onEnd(reason) {
      rail.clearRailOffset()
      const index = currentIndex()
      const hasMoved = initialIndex >= 0 && index >= 0 && index !== initialIndex
      if (reason === 'user-cancel' && hasMoved) reorder(initialIndex)
    },
  })
}

export interface ExternalDragOptions extends DropGestureOptions {
  onCommitDrop: (groupId: string, zone: DropZone, insertIndex?: number) => void
}

export function startWorkbenchExternalPointerDrag(options: ExternalDragOptions) {
  if (!isPlainPress(options.event)) return
  startDropDrag(options, {
    thresholdPx: EXTERNAL_DRAG_THRESHOLD_PX,
    // A release over the pressed row would also open it, so its click is dropped.
    suppressClickAfterDrag: true,
    resolve: (x, y) => ({ target: resolveDropTarget({ x, y, pinned: false, layout: options }) }),
    commit: ({ groupId, zone, insertIndex }) => options.onCommitDrop(groupId, zone, insertIndex),
  })
}
