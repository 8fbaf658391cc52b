/** Layouts for tests, and what must hold for every one of them. */
import { activateTab, createEmptyWorkbenchState, setTabPinned } from './layout'
import { insertTab, splitGroupWithTab } from './placing'
import { WORKBENCH_MAX_RATIO, WORKBENCH_MIN_RATIO } from './ratios'
import { collectNodeIds, listGroups, WORKBENCH_ROOT_DROP_ID } from './tree'
import type { SplitSide, TabTarget, WorkbenchNode, WorkbenchState, WorkbenchTab } from './types'

/**
 * The defaults give a record that is unpinned and needs no further fields, so a test names only
 * what matters to it.
 */
export function tab(id: string, target: TabTarget = { kind: 'display' }, pinned = false): WorkbenchTab {
  return { id, pinned, target }
}

/** One group with these tabs. A pinned one is written with "!" behind it; the first is active. */
export function strip(...ids: string[]): WorkbenchState {
  let state = createEmptyWorkbenchState()
  for (const name of ids) {
    // The mark is cut off before the id is used, so "a!" opens the tab "a" and then pins it. The
    // pin is set after the insert, because it changes a tab that stands in the layout.
    const id = name.replace('!', '')
    state = setTabPinned(insertTab(state, tab(id)), id, name.endsWith('!'))
  }
  // Whatever the inserts left active, the first name decides, so at least one id must be given.
  return activateTab(state, ids[0]!.replace('!', ''))
}

/** The same layout with another group on one side of the whole workbench. */
export function beside(state: WorkbenchState, side: SplitSide, ...ids: string[]): WorkbenchState {
  const [first = '', ...others] = ids
  const split = splitGroupWithTab(state, WORKBENCH_ROOT_DROP_ID, side, tab(first))
  // These inserts name no group and so land in the active one, which has to be the group the split
  // has just made. With `activate: false` the first id stays the active tab there.
  return others.reduce((layout, id) => insertTab(layout, tab(id), { activate: false }), split)
}

/** The layout at a glance: "[a b* | c]" is a row of two groups, "[a / b]" a column; "*" marks the active tabs. */
export function draw({ root }: WorkbenchState): string {
  const drawNode = (node: WorkbenchNode): string => {
    if (node.kind === 'split') {
      return `[${drawNode(node.first)} ${node.axis === 'row' ? '|' : '/'} ${drawNode(node.second)}]`
    }
    // An empty group joins to an empty string, so it is drawn as "-".
    return node.tabIds.map((id) => (id === node.activeTabId ? `${id}*` : id)).join(' ') || '-'
  }
  return drawNode(root)
}

/**
 * Returns one sentence for each broken rule, and an empty list for a sound layout. It goes on
 * after a failure, so one call can report several problems.
 */
export function brokenInvariants({ root, tabs, activeGroupId }: WorkbenchState): string[] {
  const problems: string[] = []
  const check = (holds: boolean, problem: string) => holds || problems.push(problem)
  const groups = listGroups(root)
  const standing = groups.flatMap(({ tabIds }) => tabIds)
  // Comparing sorted lists, not sets, also catches repeats: a, a, b standing against the records
  // a, b differs, as does a tab without a record.
  check(
    JSON.stringify(standing.toSorted()) === JSON.stringify(Object.keys(tabs).toSorted()),
    'every tab stands in one group, once',
  )
  for (const [id, { id: own }] of Object.entries(tabs)) check(id === own, `the record of ${id} names ${own}`)
  for (const { id, tabIds, activeTabId, previewTabId } of groups) {
    const pins = tabIds.map((tabId) => tabs[tabId]?.pinned)
    // Before the first tab `pins[-1]` is undefined, not false, so a pinned tab may open the strip.
    // Pinned, unpinned, pinned fails at the third.
    check(!pins.some((pinned, index) => pinned && pins[index - 1] === false), `${id}: pinned tabs come first`)
    check(activeTabId === null ? tabIds.length === 0 : tabIds.includes(activeTabId), `${id}: active tab`)
    check(
      previewTabId === null || (tabIds.includes(previewTabId) && !tabs[previewTabId]?.pinned),
      `${id}: preview tab`,
    )
    check(tabIds.length > 0 || root.id === id, `${id}: only the whole workbench may be empty`)
  }
  check(
    groups.some(({ id }) => id === activeGroupId),
    'the active group exists',
  )
  const nodes = listNodes(root)
  // The list counts a repeated id twice and the set once, so a difference in size means that two
  // nodes share one.
  check(collectNodeIds(root).size === nodes.length, 'node ids are unique')
  for (const node of nodes) {
    check(node.id.trim() !== '' && node.id !== WORKBENCH_ROOT_DROP_ID, `node id "${node.id}"`)
    if (node.kind === 'split') {
      // NaN fails both comparisons and is therefore reported too.
      check(
        node.ratio >= WORKBENCH_MIN_RATIO && node.ratio <= WORKBENCH_MAX_RATIO,
        `${node.id}: ratio ${node.ratio}`,
      )
    }
  }
  return problems
}

function listNodes(node: WorkbenchNode): WorkbenchNode[] {
  return node.kind === 'group' ? [node] : [node, ...listNodes(node.first), ...listNodes(node.second)]
}

/** The same numbers for the same seed. */
export function seededRandom(seed: number) {
  // The one state behind all four functions. Each of their calls draws one number, so an added or
  // dropped call shifts what comes after it.
  let state = seed
  const next = () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    // `>>> 0` makes the 32 bits unsigned, so the quotient lies from 0 up to, but not including, 1.
    // That keeps `below` under its limit and `pick` inside its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  return {
    next,
    below: (limit: number) => Math.floor(next() * limit),
    chance: (share = 0.5) => next() < share,
    pick: <Item>(items: readonly Item[]): Item => items[Math.floor(next() * items.length)]!,
  }
}

export type SeededRandom = ReturnType<typeof seededRandom>
