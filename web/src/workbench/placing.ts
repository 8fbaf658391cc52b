/** Opens, closes and moves tabs, and makes and removes the splits that this needs. */
import { emptyGroup, normalizeGroupTabs, withoutTab } from './group-tabs'
import { activateTab, reorderTabInGroup, resolveTargetGroup } from './layout'
import { EVEN_RATIO } from './ratios'
import {
  collectNodeIds,
  findGroup,
  findGroupOfTab,
  listGroups,
  mapGroup,
  mapNode,
  nextInternalId,
  pruneEmptyGroups,
  WORKBENCH_ROOT_DROP_ID,
} from './tree'
import type { DropZone, GroupNode, SplitSide, WorkbenchNode, WorkbenchState, WorkbenchTab } from './types'

/** The share that the old content keeps when the whole workbench gets a new group below it. */
export const ROOT_BOTTOM_SPLIT_RATIO = 0.62

export interface PlaceOptions {
  /** The tab is provisional. Pinned tabs never are. */
  preview?: boolean
  activate?: boolean
}

export interface InsertOptions extends PlaceOptions {
  groupId?: string | null
  /** Whether a preview tab may lose its place to another one. */
  canReplacePreview?: (tabId: string) => boolean
}

/** Opens a tab, or gives an open one its new record where it stands. */
export function insertTab(
  state: WorkbenchState,
  tab: WorkbenchTab,
  { groupId, preview = false, activate = true, canReplacePreview = () => true }: InsertOptions = {},
): WorkbenchState {
  const holder = findGroupOfTab(state.root, tab.id)
  const group = holder ?? resolveTargetGroup(state, groupId)
  const tabs = { ...state.tabs, [tab.id]: tab }
  let next: GroupNode
  if (holder) {
    const isNoPreview = !preview && group.previewTabId === tab.id
    next = {
      ...group,
      activeTabId: activate ? tab.id : group.activeTabId,
      previewTabId: isNoPreview ? null : group.previewTabId,
    }
  } else {
    const isPreview = preview && !tab.pinned
    const former = group.previewTabId
    const replaced = isPreview && former !== null && canReplacePreview(former) ? former : null
    if (replaced !== null) delete tabs[replaced]
    const isShown = activate || group.activeTabId === null || group.activeTabId === replaced
    next = {
      ...group,
      tabIds:
        replaced === null
          ? [...group.tabIds, tab.id]
          : group.tabIds.map((id) => (id === replaced ? tab.id : id)),
      activeTabId: isShown ? tab.id : group.activeTabId,
      previewTabId: isPreview ? tab.id : former,
    }
  }
  return {
    ...state,
    root: mapGroup(state.root, group.id, () => normalizeGroupTabs(next, tabs)),
    activeGroupId: activate ? group.id : state.activeGroupId,
    tabs,
  }
}

export function removeTab(state: WorkbenchState, tabId: string): WorkbenchState {
  const group = findGroupOfTab(state.root, tabId)
  if (!group) return state
  const { [tabId]: _removed, ...tabs } = state.tabs
  const root =
    pruneEmptyGroups(mapGroup(state.root, group.id, () => withoutTab(group, tabId))) ?? emptyGroup(group.id)
  const isActiveGroupLeft = findGroup(root, state.activeGroupId) !== null
  return {
    ...state,
    root,
    activeGroupId: isActiveGroupLeft ? state.activeGroupId : listGroups(root)[0]!.id,
    tabs,
  }
}

/** Divides a group, or the whole workbench, and shows the tab in the new half. An open tab leaves its old place. */
export function splitGroupWithTab(
  state: WorkbenchState,
  anchorGroupId: string,
  direction: SplitSide,
  tab: WorkbenchTab,
  { preview = false, activate = true }: PlaceOptions = {},
): WorkbenchState {
  const base = removeTab(state, tab.id)
  const isWhole = anchorGroupId === WORKBENCH_ROOT_DROP_ID
  const anchor = isWhole ? base.root : resolveTargetGroup(base, anchorGroupId)
  if (anchor.kind === 'group' && anchor.tabIds.length === 0) {
    return insertTab(base, tab, { groupId: anchor.id, preview, activate })
  }

  const used = collectNodeIds(base.root)
  const group: GroupNode = {
    ...emptyGroup(nextInternalId('group', used)),
    tabIds: [tab.id],
    activeTabId: tab.id,
    previewTabId: preview && !tab.pinned ? tab.id : null,
  }
  const splitId = nextInternalId('split', used)
  const comesFirst = direction === 'left' || direction === 'top'
  const divide = (old: WorkbenchNode): WorkbenchNode => ({
    kind: 'split',
    id: splitId,
    axis: direction === 'left' || direction === 'right' ? 'row' : 'col',
    ratio: isWhole && direction === 'bottom' ? ROOT_BOTTOM_SPLIT_RATIO : EVEN_RATIO,
    first: comesFirst ? group : old,
    second: comesFirst ? old : group,
  })
  return {
    ...base,
    root: mapNode(base.root, anchor.id, divide),
    activeGroupId: activate ? group.id : base.activeGroupId,
    tabs: { ...base.tabs, [tab.id]: tab },
  }
}

/**
 * Drops a tab into the middle of a group's strip, or on a side of a group or of the whole workbench. `insertIndex`
 * is a gap of the strip as it was before the move: 0 lies before its first tab.
 */
export function moveTabToGroup(
  state: WorkbenchState,
  tabId: string,
  targetGroupId: string,
  zone: DropZone,
  insertIndex?: number,
): WorkbenchState {
  const tab = state.tabs[tabId]
  const source = findGroupOfTab(state.root, tabId)
  if (!tab || !source) return state
  const isAlone = source.tabIds.length === 1
  const isWhole = targetGroupId === WORKBENCH_ROOT_DROP_ID
  const isOwn = source.id === targetGroupId

  if (
    isWhole ? zone === 'center' || (isAlone && state.root === source) : !findGroup(state.root, targetGroupId)
  ) {
    return state
  }
  if (zone !== 'center') {
    if (isOwn && isAlone) return state
    return splitGroupWithTab(state, targetGroupId, zone, tab, { preview: source.previewTabId === tabId })
  }
  if (isOwn) {
    const shown = activateTab(state, tabId)
    if (insertIndex === undefined) return shown
    // The gaps right of the tab move up once it is taken out.
    const isBehind = source.tabIds.indexOf(tabId) < insertIndex
    return reorderTabInGroup(shown, source.id, tabId, isBehind ? insertIndex - 1 : insertIndex)
  }
  const arrived = insertTab(removeTab(state, tabId), tab, { groupId: targetGroupId })
  return insertIndex === undefined ? arrived : reorderTabInGroup(arrived, targetGroupId, tabId, insertIndex)
}
