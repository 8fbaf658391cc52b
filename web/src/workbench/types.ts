/** The layout of one bot in one window. Layouts are never edited: a change makes a new one that shares the rest. */
export interface WorkbenchState {
  readonly version: 1
  readonly root: WorkbenchNode
  /** The group in which tabs open that name none. */
  readonly activeGroupId: string
  /** Every open tab, each standing in exactly one group. */
  readonly tabs: WorkbenchTabs
}

export type WorkbenchTabs = Readonly<Record<string, WorkbenchTab>>
export type WorkbenchNode = GroupNode | SplitNode

/** One tab strip with the pane under it. */
export interface GroupNode {
  readonly kind: 'group'
  readonly id: string
  /** From left to right, pinned tabs first. */
  readonly tabIds: readonly string[]
  /** Null only in an empty group. */
  readonly activeTabId: string | null
  /** The provisional tab, whose place the next preview takes. Never a pinned one. */
  readonly previewTabId: string | null
}

/** A box divided in two: beside each other in a row, below each other in a column. */
export interface SplitNode {
  readonly kind: 'split'
  readonly id: string
  readonly axis: SplitAxis
  /** The share of the box that `first`, the left or upper half, has. */
  readonly ratio: number
  readonly first: WorkbenchNode
  readonly second: WorkbenchNode
}

export type SplitAxis = 'row' | 'col'
export type SplitSide = 'left' | 'right' | 'top' | 'bottom'
export type DropZone = SplitSide | 'center'

export interface WorkbenchTab {
  readonly id: string
  readonly pinned: boolean
  readonly target: TabTarget
}

export interface ChatTabTarget {
  readonly kind: 'chat'
  /** Null for a chat whose first message was not sent yet. */
  readonly sessionId: string | null
  /** Shown until the session's own title is known. */
  readonly fallbackTitle?: string
}

export interface FileTarget {
  readonly kind: 'file'
  readonly filePath: string
}

/** A workspace file as it looks rendered. */
export interface PreviewTarget {
  readonly kind: 'preview'
  readonly filePath: string
}

export interface AssetTarget {
  readonly kind: 'asset'
  readonly assetKey: string
  readonly name: string
  readonly botId?: string
  readonly contentHash?: string
  readonly src?: string
}

export interface TerminalTarget {
  readonly kind: 'terminal'
  readonly instance: number
  readonly shellTitle?: string
}

export interface BrowserTarget {
  readonly kind: 'browser'
  readonly instance: number
  readonly address: string
  /** The address is the tab's title. */
  readonly customTitle?: boolean
}

export interface DisplayTarget {
  readonly kind: 'display'
}

export interface ScheduleTarget {
  readonly kind: 'schedule'
  /** Absent while the schedule is being made. */
  readonly scheduleId?: string
  readonly customTitle?: string
}

export type TabTarget =
  | ChatTabTarget
  | FileTarget
  | PreviewTarget
  | AssetTarget
  | TerminalTarget
  | BrowserTarget
  | DisplayTarget
  | ScheduleTarget

export type TabKind = TabTarget['kind']
/** A tab that is known to show one kind of target. */
export type TabOf<Kind extends TabKind> = WorkbenchTab & {
  readonly target: Extract<TabTarget, { kind: Kind }>
}
