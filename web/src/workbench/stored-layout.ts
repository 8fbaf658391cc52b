/** Reads a layout that comes from the device's storage, and keeps as much of it as is valid. */
import { isRecord } from '@/utils/records'
import { normalizeGroupTabs } from './group-tabs'
import { createEmptyWorkbenchState } from './layout'
import { clampRatio } from './ratios'
import { isValidTarget } from './tab-targets'
import { findGroup, listGroups, pruneEmptyGroups, WORKBENCH_ROOT_DROP_ID } from './tree'
import type {
  GroupNode,
  TabTarget,
  WorkbenchNode,
  WorkbenchState,
  WorkbenchTab,
  WorkbenchTabs,
} from './types'

type Fields = Record<string, unknown>

const fieldsOf = (value: unknown): Fields | null => (isRecord(value) ? value : null)
const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)

/** Null when nothing of it can be used. */
export function parseWorkbenchState(value: unknown): WorkbenchState | null {
  const stored = fieldsOf(value)
  const storedTabs = fieldsOf(stored?.tabs)
  // An empty tabs record passes this check and ends in an empty layout if the root can be read,
  // whereas any version but 1 yields null.
  if (stored?.version !== 1 || !storedTabs) return null

  const tabs = readTabs(storedTabs)
  // The tabs must be read first, because the node reader admits only tab ids that are in `tabs`.
  const whole = createNodeReader(tabs)(stored.root)
  if (!whole) return null
  const empty = createEmptyWorkbenchState()
  const root = pruneEmptyGroups(whole) ?? empty.root
  const groups = listGroups(root)
  // Tabs that no group lists are dropped from the result, so each tab that is kept also stands in
  // the tree.
  const listed = new Set(groups.flatMap(({ tabIds }) => tabIds))
  const active = findGroup(root, textOrNull(stored.activeGroupId)) ?? groups[0]
  return {
    version: 1,
    root,
    activeGroupId: active?.id ?? empty.activeGroupId,
    tabs: Object.fromEntries(Object.entries(tabs).filter(([id]) => listed.has(id))),
  }
}

/**
 * A blank session id becomes null, and ' a ' becomes 'a'.
 */
const withTrimmedId = (target: TabTarget): TabTarget =>
  target.kind === 'chat' ? { ...target, sessionId: target.sessionId?.trim() || null } : target

function readTabs(stored: Fields): WorkbenchTabs {
  const tabs: Record<string, WorkbenchTab> = {}
  for (const [id, value] of Object.entries(stored)) {
    const tab = fieldsOf(value)
    // Assigning to the key `__proto__` would set the prototype of `tabs` instead of adding an
    // entry.
    if (id === '__proto__' || tab?.id !== id || !isValidTarget(tab.target)) continue
    tabs[id] = { id, target: withTrimmedId(tab.target), pinned: Boolean(tab.pinned) }
  }
  return tabs
}

/** Reads the nodes of a tree. When an id or a tab comes twice, the first node keeps it. */
function createNodeReader(tabs: WorkbenchTabs) {
  // The id that stands for the whole workbench counts as taken, so no stored node can claim it.
  const nodeIds = new Set([WORKBENCH_ROOT_DROP_ID])
  const placed = new Set<string>()

  function readNode(value: unknown): WorkbenchNode | null {
    const node = fieldsOf(value)
    const id = textOrNull(node?.id)
    if (!node || !id?.trim() || nodeIds.has(id)) return null
    // The id is claimed before the children are read, so a descendant that repeats it is dropped.
    // It stays claimed even if this node proves invalid.
    nodeIds.add(id)
    if (node.kind === 'group') return readGroup(id, node)
    if (node.kind !== 'split' || (node.axis !== 'row' && node.axis !== 'col')) return null
    const first = readNode(node.first)
    const second = readNode(node.second)
    // A split with one unusable side gives its place to the other side.
    if (!first || !second) return first ?? second
    // NaN makes clampRatio return 0.5, while a stored 0.95 becomes 0.9.
    const ratio = clampRatio(typeof node.ratio === 'number' ? node.ratio : Number.NaN)
    return { kind: 'split', id, axis: node.axis, ratio, first, second }
  }

  function readGroup(id: string, { tabIds: listed, activeTabId, previewTabId }: Fields): GroupNode | null {
    if (!Array.isArray(listed)) return null
    // `placed` grows only after this filter, so an id listed twice in the same group passes here;
    // normalizeGroupTabs removes the repeat.
    const tabIds = listed.filter((tabId) => Object.hasOwn(tabs, tabId) && !placed.has(tabId))
    for (const tabId of tabIds) placed.add(tabId)
    const group: GroupNode = {
      kind: 'group',
      id,
      tabIds,
      activeTabId: textOrNull(activeTabId),
      previewTabId: textOrNull(previewTabId),
    }
    return normalizeGroupTabs(group, tabs)
  }

  return readNode
}
