/**
 * Changes of a layout in which every tab stays in its group. One without effect, also because it names something that
 * is gone, returns the very same layout.
 */
import { clamp } from '@vueuse/core'
import { countPinned, emptyGroup, normalizeGroupTabs } from './group-tabs'
import { findGroup, findGroupOfTab, listGroups, mapGroup } from './tree'
import type { GroupNode, TabTarget, WorkbenchState, WorkbenchTab } from './types'

export function createEmptyWorkbenchState(groupId = 'group:1'): WorkbenchState {
  return { version: 1, root: emptyGroup(groupId), activeGroupId: groupId, tabs: {} }
}

/** Finds the group for a new tab, also when the id is missing or its group has closed. */
export function resolveTargetGroup(state: WorkbenchState, groupId?: string | null): GroupNode {
  return (
    findGroup(state.root, groupId) ??
    findGroup(state.root, state.activeGroupId) ??
    (listGroups(state.root)[0] as GroupNode)
  )
}

function changeGroup(state: WorkbenchState, group: GroupNode, fields: Partial<GroupNode>): WorkbenchState {
  return { ...state, root: mapGroup(state.root, group.id, () => ({ ...group, ...fields })) }
}

function changeTab(state: WorkbenchState, tab: WorkbenchTab): WorkbenchState {
  return { ...state, tabs: { ...state.tabs, [tab.id]: tab } }
}

export function activateTab(state: WorkbenchState, tabId: string): WorkbenchState {
  const group = findGroupOfTab(state.root, tabId)
  if (!group) return state
  const shown = group.activeTabId === tabId ? state : changeGroup(state, group, { activeTabId: tabId })
  return activateGroup(shown, group.id)
}

export function activateGroup(state: WorkbenchState, groupId: string): WorkbenchState {
  if (state.activeGroupId === groupId || !findGroup(state.root, groupId)) return state
  return { ...state, activeGroupId: groupId }
}

export function updateTabTarget(
  state: WorkbenchState,
  tabId: string,
  update: (target: TabTarget) => TabTarget,
): WorkbenchState {
  const tab = state.tabs[tabId]
  if (!tab) return state
  const target = update(tab.target)
  return target === tab.target ? state : changeTab(state, { ...tab, target })
}

/** Puts a tab that isn't open into the place of an open one. */
export function replaceTab(state: WorkbenchState, tabId: string, tab: WorkbenchTab): WorkbenchState {
  const group = findGroupOfTab(state.root, tabId)
  if (!group || state.tabs[tab.id]) return state
  const { [tabId]: _replaced, ...tabs } = state.tabs
  const successor = (id: string | null) => (id === tabId ? tab.id : id)
  return changeGroup({ ...state, tabs: { ...tabs, [tab.id]: tab } }, group, {
    tabIds: group.tabIds.map((id) => (id === tabId ? tab.id : id)),
    activeTabId: successor(group.activeTabId),
    previewTabId: successor(group.previewTabId),
  })
}

/** Turns a provisional tab into an ordinary one. */
export function keepOpenTab(state: WorkbenchState, tabId: string): WorkbenchState {
  const group = findGroupOfTab(state.root, tabId)
  return group?.previewTabId === tabId ? changeGroup(state, group, { previewTabId: null }) : state
}

/** Makes a tab provisional: the next preview that opens in its group may take its place. */
export function markPreviewTab(state: WorkbenchState, tabId: string): WorkbenchState {
  const group = findGroupOfTab(state.root, tabId)
  if (!group || group.previewTabId === tabId || state.tabs[tabId]?.pinned) return state
  return changeGroup(state, group, { previewTabId: tabId })
}

/** A pinned tab becomes the last of the pinned ones, an unpinned one the first of the others. */
export function setTabPinned(state: WorkbenchState, tabId: string, pinned: boolean): WorkbenchState {
  const tab = state.tabs[tabId]
  const group = findGroupOfTab(state.root, tabId)
  if (!tab || !group || tab.pinned === pinned) return state
  const next = changeTab(state, { ...tab, pinned })
  const others = group.tabIds.filter((id) => id !== tabId)
  const tabIds = others.toSpliced(countPinned(others, next.tabs), 0, tabId)
  return changeGroup(next, normalizeGroupTabs({ ...group, tabIds }, next.tabs), {})
}

/** Moves a tab to an index of the whole strip, as far as the pinned or the other tabs reach. */
export function reorderTabInGroup(
  state: WorkbenchState,
  groupId: string,
  tabId: string,
  targetIndex: number,
): WorkbenchState {
  const group = findGroup(state.root, groupId)
  const tab = state.tabs[tabId]
  if (!group || !tab || !group.tabIds.includes(tabId)) return state
  const pinned = countPinned(group.tabIds, state.tabs)
  const first = tab.pinned ? 0 : pinned
  const last = (tab.pinned ? pinned : group.tabIds.length) - 1
  const index = clamp(targetIndex, first, last)
  if (index === group.tabIds.indexOf(tabId)) return state
  const tabIds = group.tabIds.filter((id) => id !== tabId).toSpliced(index, 0, tabId)
  return changeGroup(state, group, { tabIds })
}
