/** The strip of one group: its order, its active tab and its provisional one. */
import type { GroupNode, WorkbenchTabs } from './types'

export const emptyGroup = (id: string): GroupNode => ({
  kind: 'group',
  id,
  tabIds: [],
  activeTabId: null,
  previewTabId: null,
})

export const countPinned = (tabIds: readonly string[], tabs: WorkbenchTabs) =>
  tabIds.filter((id) => tabs[id]?.pinned).length

/** Puts pinned tabs first, and repairs what names a tab that doesn't exist. */
export function normalizeGroupTabs(group: GroupNode, tabs: WorkbenchTabs): GroupNode {
  const known = [...new Set(group.tabIds)].filter((id) => Object.hasOwn(tabs, id))
  const isPinned = (id: string) => tabs[id]!.pinned
  const tabIds = [...known.filter(isPinned), ...known.filter((id) => !isPinned(id))]

  const { activeTabId: active, previewTabId: preview } = group
  const activeTabId = active !== null && tabIds.includes(active) ? active : (tabIds[0] ?? null)
  const previewTabId = preview !== null && tabIds.includes(preview) && !isPinned(preview) ? preview : null

  const isSame =
    activeTabId === active &&
    previewTabId === preview &&
    tabIds.length === group.tabIds.length &&
    tabIds.every((id, index) => id === group.tabIds[index])
  return isSame ? group : { ...group, tabIds, activeTabId, previewTabId }
}

/** The strip without a tab. Its right neighbour takes over, or at the end of the strip its left one. */
export function withoutTab(group: GroupNode, tabId: string): GroupNode {
  const tabIds = group.tabIds.filter((id) => id !== tabId)
  const successor = tabIds[group.tabIds.indexOf(tabId)] ?? tabIds.at(-1) ?? null
  return {
    ...group,
    tabIds,
    activeTabId: group.activeTabId === tabId ? successor : group.activeTabId,
    previewTabId: group.previewTabId === tabId ? null : group.previewTabId,
  }
}
