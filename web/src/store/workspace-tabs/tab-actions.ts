/** Actions on the open tabs and groups. */
import {
  activateGroup,
  activateTab,
  type DropZone,
  keepOpenTab,
  listGroups,
  moveTabToGroup,
  reorderTabInGroup,
  resolveTargetGroup,
  setSplitRatio,
  setTabPinned,
  type WorkbenchState,
} from '@/workbench'
import type { Commit } from './commit'
import type { LayoutState } from './layout-state'

export function createTabActions(
  { ready, workbench, isMobile, activeId }: LayoutState,
  { commitWorkbench }: Commit,
) {
  /** Turns a function of the layout into an action of the store. */
  const action =
    <Arguments extends unknown[]>(change: (state: WorkbenchState, ...given: Arguments) => WorkbenchState) =>
    (...given: Arguments) => {
      if (ready.value) commitWorkbench(change(workbench.value, ...given))
    }

  /** The compact shell shows one tab at a time: there is nothing to split. */
  const moveTab = action((state, tabId: string, groupId: string, zone: DropZone, insertIndex?: number) =>
    moveTabToGroup(state, tabId, groupId, isMobile.value ? 'center' : zone, insertIndex),
  )

  /** Activates the next or the previous tab, and goes on from the other end. */
  function focusAdjacentTab(direction: 1 | -1): boolean {
    if (!ready.value) return false
    const { root } = workbench.value
    const groups = isMobile.value ? listGroups(root) : [resolveTargetGroup(workbench.value)]
    const tabIds = groups.flatMap((group) => group.tabIds)
    const index = tabIds.indexOf(activeId.value ?? '')
    const next = tabIds.at((index + direction) % tabIds.length)
    if (tabIds.length < 2 || index < 0 || next === undefined) return false
    commitWorkbench(activateTab(workbench.value, next))
    return true
  }

  return {
    activateTab: action(activateTab),
    activateGroup: action(activateGroup),
    keepOpenTab: action(keepOpenTab),
    pinTab: action((state, tabId: string) => setTabPinned(state, tabId, true)),
    unpinTab: action((state, tabId: string) => setTabPinned(state, tabId, false)),
    setSplitRatio: action(setSplitRatio),
    reorderTab: action(reorderTabInGroup),
    moveTab,
    focusAdjacentTab,
  }
}
