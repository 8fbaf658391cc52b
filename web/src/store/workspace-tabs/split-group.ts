/** Splits a group; the new half opens with a duplicate of the active tab. */
import { findGroup, insertTab, splitGroupWithTab, type WorkbenchTab } from '@/workbench'
import { asRecord } from '@/utils/records'
import type { ChatTabs } from './chat-tabs'
import type { Commit } from './commit'
import type { ComposerFocus } from './composer-focus'
import type { LayoutState } from './layout-state'
import type { TabPermissions } from './permissions'
import type { BotRecords } from './records'
import type { ToolTabs } from './tool-tabs'

export type SplitDirection = 'right' | 'below'

export interface SplitGroupDeps {
  layout: LayoutState
  records: BotRecords
  permissions: TabPermissions
  commit: Commit
  chatTabs: ChatTabs
  focus: ComposerFocus
  toolTabs: ToolTabs
}

export function createSplitGroup({
  layout: { workbench, isMobile, activeBotId },
  records,
  permissions: { isTabAllowed },
  commit: { commitWorkbench, canReplacePreview },
  chatTabs: { newChatTab },
  focus: { focusChatInputAfterEntry },
  toolTabs: { newTerminalTab, newBrowserTab, openDisplay },
}: SplitGroupDeps) {
  /**
   * Finds a free id for the duplicate. The stored layout counts too: in the compact shell it waits with its own tabs.
   */
  function uniqueSplitPanelId(botId: string, id: string): string {
    const stored = asRecord(asRecord(records.ensureBotRecord(botId)?.workbench).tabs)
    const isTaken = (each: string) => Object.hasOwn(workbench.value.tabs, each) || Object.hasOwn(stored, each)
    if (!isTaken(id)) return id
    let copy = 2
    while (isTaken(`${id}~${copy}`)) copy++
    return `${id}~${copy}`
  }

  function copyOf({ id, target }: WorkbenchTab, botId: string): WorkbenchTab {
    if (target.kind === 'chat') return newChatTab(botId, target)
    if (target.kind === 'terminal') return newTerminalTab(botId)
    if (target.kind === 'browser') return newBrowserTab(botId, target.address, target.customTitle)
    return { id: uniqueSplitPanelId(botId, id), pinned: false, target }
  }

  return function splitGroup(groupId: string, direction: SplitDirection) {
    const botId = activeBotId()
    const state = workbench.value
    const group = findGroup(state.root, groupId)
    const source = group?.activeTabId ? state.tabs[group.activeTabId] : undefined
    if (!botId || !source || !isTabAllowed(source)) return
    if (source.target.kind === 'display') return openDisplay(groupId)

    const preview = source.target.kind === 'chat'
    const copy = copyOf(source, botId)
    const next = isMobile.value
      ? insertTab(state, copy, { groupId, preview, canReplacePreview })
      : splitGroupWithTab(state, groupId, direction === 'right' ? 'right' : 'bottom', copy, { preview })
    commitWorkbench(next)
    if (copy.target.kind === 'chat') void focusChatInputAfterEntry()
  }
}
