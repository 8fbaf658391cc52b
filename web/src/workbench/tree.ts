/** The layout's tree: what stands where, and changes of single nodes that leave all others as they are. */
import type { GroupNode, WorkbenchNode } from './types'

/** Stands for the whole workbench where a group is asked for; no node has this id. */
export const WORKBENCH_ROOT_DROP_ID = '__root__'

/** All groups, from left to right and from top to bottom, as the tree divides the workbench. */
export function listGroups(node: WorkbenchNode): GroupNode[] {
  return node.kind === 'group' ? [node] : [...listGroups(node.first), ...listGroups(node.second)]
}

export function findGroup(node: WorkbenchNode, groupId: string | null | undefined): GroupNode | null {
  return listGroups(node).find(({ id }) => id === groupId) ?? null
}

export function findGroupOfTab(node: WorkbenchNode, tabId: string): GroupNode | null {
  return listGroups(node).find(({ tabIds }) => tabIds.includes(tabId)) ?? null
}

function spatialFirstGroup(node: WorkbenchNode): GroupNode {
  return node.kind === 'group' ? node : spatialFirstGroup(node.first)
}

/** The group in the top left corner. */
export const findSpatialFirstGroupId = (root: WorkbenchNode): string => spatialFirstGroup(root).id

/** The highest of the groups that adjoin the top left one on its right. */
export function findRightNeighborOfSpatialFirst(root: WorkbenchNode): string | null {
  let beside: WorkbenchNode | null = null
  for (let node = root; node.kind === 'split'; node = node.first) {
    if (node.axis === 'row') beside = node.second
  }
  return beside && findSpatialFirstGroupId(beside)
}

export function isTopEdgeGroup(node: WorkbenchNode, groupId: string): boolean {
  if (node.kind === 'group') return node.id === groupId
  return isTopEdgeGroup(node.first, groupId) || (node.axis === 'row' && isTopEdgeGroup(node.second, groupId))
}

export function collectNodeIds(node: WorkbenchNode): Set<string> {
  if (node.kind === 'group') return new Set([node.id])
  return new Set([node.id, ...collectNodeIds(node.first), ...collectNodeIds(node.second)])
}

/** Replaces one node. Only the nodes above it become new objects. */
export function mapNode(
  node: WorkbenchNode,
  nodeId: string,
  change: (node: WorkbenchNode) => WorkbenchNode,
): WorkbenchNode {
  if (node.id === nodeId) return change(node)
  if (node.kind === 'group') return node
  const first = mapNode(node.first, nodeId, change)
  const second = first === node.first ? mapNode(node.second, nodeId, change) : node.second
  return first === node.first && second === node.second ? node : { ...node, first, second }
}

export function mapGroup(
  node: WorkbenchNode,
  groupId: string,
  change: (group: GroupNode) => GroupNode,
): WorkbenchNode {
  return mapNode(node, groupId, (found) => (found.kind === 'group' ? change(found) : found))
}

/** The tree without its empty groups; the other half takes the place of a split that loses one. */
export function pruneEmptyGroups(node: WorkbenchNode): WorkbenchNode | null {
  if (node.kind === 'group') return node.tabIds.length > 0 ? node : null
  const first = pruneEmptyGroups(node.first)
  const second = pruneEmptyGroups(node.second)
  if (!first || !second) return first ?? second
  return first === node.first && second === node.second ? node : { ...node, first, second }
}

/** Counts over all prefixes, so that no id comes back while the page lives. */
let lastInternalId = 0

export function nextInternalId(prefix: 'group' | 'split', used: ReadonlySet<string>): string {
  do lastInternalId++
  while (used.has(`${prefix}:${lastInternalId}`))
  return `${prefix}:${lastInternalId}`
}
