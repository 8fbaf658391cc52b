import { shallowRef } from 'vue'
import type { DropZone } from '../types'

export interface ViewportRect {
  left: number
  top: number
  width: number
  height: number
}

/** Where a drop would land. */
export interface WorkbenchDropTarget {
  /** The id of a group, or of the whole workbench. */
  groupId: string
  zone: DropZone
  /** The gap of the group's strip, when the pointer is over its header. */
  insertIndex?: number
  /** The area that the frame marks. */
  rect: ViewportRect
  isInsertionLine?: boolean
}

export interface WorkbenchDragState {
  title: string
  clientX: number
  clientY: number
  target: WorkbenchDropTarget | null
  /** The tab slides along its own strip. */
  railTab: { tabId: string; groupId: string } | null
  /** The tab was lifted off its strip. */
  detachedTabId: string | null
}

/** The running drag of a tab or of something from the sidebar, replaced at each move. */
export const activeWorkbenchDrag = shallowRef<WorkbenchDragState | null>(null)

/** What a row of the sidebar carries into the workbench. */
export type WorkbenchDragItem =
  { kind: 'session'; sessionId: string; title?: string } | { kind: 'file'; filePath: string }
