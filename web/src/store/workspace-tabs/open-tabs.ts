/** Opens a tab, or brings an open one forward. Every tab that the user opens goes through here. */
import { activateTab, findGroupOfTab, insertTab, keepOpenTab, type WorkbenchTab } from '@/workbench'
import type { Commit } from './commit'
import type { LayoutState } from './layout-state'

export interface OpenTabOptions {
  groupId?: string | null
  preview?: boolean
  activate?: boolean
}

export function createTabOpener(
  { workbench, activeBotId }: LayoutState,
  { commitWorkbench, canReplacePreview }: Commit,
) {
  /** An open tab keeps its place and what it shows. One that opens in the background never replaces a shown one. */
  return function openTab(
    tab: WorkbenchTab,
    { groupId, preview = false, activate = true }: OpenTabOptions = {},
  ): boolean {
    if (!activeBotId()) return false
    const state = workbench.value
    if (state.tabs[tab.id]) {
      const kept = preview ? state : keepOpenTab(state, tab.id)
      commitWorkbench(activate ? activateTab(kept, tab.id) : kept)
    } else {
      const isFree = (id: string) => activate || findGroupOfTab(state.root, id)?.activeTabId !== id
      commitWorkbench(
        insertTab(state, tab, {
          groupId,
          preview,
          activate,
          canReplacePreview: (id) => isFree(id) && canReplacePreview(id),
        }),
      )
    }
    return true
  }
}

export type OpenTab = ReturnType<typeof createTabOpener>
