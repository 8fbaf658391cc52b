/*
 * Checks the layout operations from outside, through what the index exports. A seeded random walk
 * applies long chains of changes and tests the invariants after each step; the later blocks pin
 * down single results with small layouts built by `strip` and `beside`. Most of those compare the
 * drawn form, while `toBe` on a state or root asks for the very same object, which is how sharing
 * and "nothing changed" are tested. Layouts are immutable, so the cases can start from shared
 * constants.
 */
import { describe, expect, it } from 'vitest'
import * as model from './index'
import type { DropZone, SplitSide, WorkbenchState } from './types'
import {
  beside,
  brokenInvariants,
  draw,
  type SeededRandom,
  seededRandom,
  strip,
  tab,
} from './workbench.fixtures'

describe('any order of changes', () => {
  // With only nine ids, changes soon meet tabs that are already open as well as ones that are not.
  const ids = Array.from({ length: 9 }, (_, index) => `t${index}`)
  const sides: SplitSide[] = ['left', 'right', 'top', 'bottom']
  const zones: DropZone[] = [...sides, 'center']

  /** One change with arguments of any kind, also ones that name nothing. */
  function change(state: WorkbenchState, random: SeededRandom): [string, () => WorkbenchState] {
    const id = random.pick(ids)
    // Splits are offered along with groups, so operations also get ids of nodes of the wrong kind.
    const nodes = [...model.collectNodeIds(state.root), model.WORKBENCH_ROOT_DROP_ID, 'gone']
    const node = random.pick(nodes)
    // Runs from -1 to 6. A move takes -1 as no gap given, while a reorder gets it as it is.
    const index = random.below(8) - 1
    const flags = { preview: random.chance(), activate: random.chance() }
    const record = tab(id, { kind: 'display' }, random.chance(0.2))
    // Only the chosen change runs, but the values above are drawn for each step, and some closures
    // draw more when they run. A new entry, or another order of entries, therefore gives the old
    // seeds other walks.
    const changes: Record<string, () => WorkbenchState> = {
      insert: () =>
        model.insertTab(state, record, { ...flags, groupId: node, canReplacePreview: () => random.chance() }),
      remove: () => model.removeTab(state, id),
      split: () => model.splitGroupWithTab(state, node, random.pick(sides), record, flags),
      move: () => model.moveTabToGroup(state, id, node, random.pick(zones), index < 0 ? undefined : index),
      reorder: () => model.reorderTabInGroup(state, node, id, index),
      pin: () => model.setTabPinned(state, id, random.chance()),
      activate: () => model.activateTab(state, id),
      activateGroup: () => model.activateGroup(state, node),
      keepOpen: () => model.keepOpenTab(state, id),
      markPreview: () => model.markPreviewTab(state, id),
      // Besides an ordinary share, 7 lies above any ratio and NaN compares with nothing; neither
      // may reach the tree.
      ratio: () => model.setSplitRatio(state, node, random.pick([random.next(), 7, Number.NaN])),
    }
    return random.pick(Object.entries(changes))
  }

  // An operation that puts in a tab always returns a new layout.
  const mayAnswerNew = ['insert', 'split', 'move']

  // `WORKBENCH_SEED` plays a fresh order.
  it.each([1, 2, 3, 4, 5, Number(process.env.WORKBENCH_SEED ?? 6)])(
    'keeps the layout whole (seed %i)',
    (seed) => {
      const random = seededRandom(seed)
      let state = model.createEmptyWorkbenchState()
      for (let step = 0; step < 400; step++) {
        // Kept as text, because an edit in place would change `state` itself and leave nothing to
        // compare with.
        const before = JSON.stringify(state)
        const [name, apply] = change(state, random)
        const next = apply()
        const where = `${name} at step ${step} of seed ${seed}`
        expect(brokenInvariants(next), where).toEqual([])
        expect(JSON.stringify(state), `${where} leaves the old layout alone`).toBe(before)
        // Equal content in a new object is a failure here: a change without effect has to hand
        // back the object it was given.
        if (JSON.stringify(next) === before && !mayAnswerNew.includes(name)) {
          expect(next, `${where} changes nothing`).toBe(state)
        }
        // Each step starts from the last result, so the walk reaches layouts that nobody wrote
        // down by hand.
        state = next
      }
    },
  )
})

describe('closing', () => {
  it.each([
    ['the active tab, for its right neighbour', 'b', 'b', 'a c*'],
    ['the last tab, for its left neighbour', 'c', 'c', 'a b*'],
    ['another tab', 'a', 'b', 'a* c'],
  ])('leaves %s', (_name, active, closed, expected) => {
    expect(draw(model.removeTab(model.activateTab(strip('a', 'b', 'c'), active), closed))).toBe(expected)
  })

  it('gives the room of an emptied group to its neighbour, with everything in it', () => {
    const column = model.setSplitRatio(beside(strip('a'), 'bottom', 'b'), 'gone', 0.3)
    const state = beside(column, 'right', 'c')
    const next = model.removeTab(state, 'c')
    // Splitting at the root made the column the first half of a row. Closing "c" must lift that
    // half back up as the same object, not as an equal copy.
    expect(next.root).toBe(column.root)
    expect(next.activeGroupId).toBe(model.findGroupOfTab(next.root, 'a')?.id)
  })

  it('keeps the group of the last tab, empty', () => {
    const state = beside(strip('a'), 'left', 'b')
    const group = model.findGroupOfTab(state.root, 'b')!.id
    // Closing "a" removes its group, since "b" still has one. Closing "b" empties the root, which
    // stays and keeps its id.
    const next = model.removeTab(model.removeTab(state, 'a'), 'b')
    expect(next).toEqual(model.createEmptyWorkbenchState(group))
  })
})

describe('previews', () => {
  const opened = model.insertTab(strip('a', 'b'), tab('old'), { preview: true })
  // An ordinary tab behind the preview lets the next case tell "in its place" from "at the end".
  const withLast = model.insertTab(opened, tab('last'))

  it('take the place of the former one', () => {
    const next = model.insertTab(withLast, tab('new'), { preview: true })
    expect(draw(next)).toBe('a b new* last')
    expect(next.tabs).not.toHaveProperty('old')
  })

  it('leave alone one that is worked on', () => {
    // A refused replacement keeps "old" open. As a group has room for one preview id, "old"
    // becomes an ordinary tab and "new" the provisional one.
    const next = model.insertTab(withLast, tab('new'), { preview: true, canReplacePreview: () => false })
    expect(draw(next)).toBe('a b old last new*')
    expect(model.findGroupOfTab(next.root, 'new')?.previewTabId).toBe('new')
  })

  it.each([
    ['stay provisional on a side of another group', 'left', 'old'],
    ['become ordinary tabs in the middle of another group', 'center', null],
  ] as const)('%s', (_name, zone, preview) => {
    const state = beside(opened, 'right', 'c')
    const group = model.findGroupOfTab(state.root, 'c')!.id
    const next = model.moveTabToGroup(state, 'old', group, zone)
    expect(model.findGroupOfTab(next.root, 'old')?.previewTabId).toBe(preview)
  })

  it('are never pinned', () => {
    // The record's pin wins over the preview flag: "p" joins the pinned tabs behind "a" and is not
    // marked as provisional.
    const next = model.insertTab(strip('a!', 'b'), tab('p', { kind: 'display' }, true), { preview: true })
    expect(draw(next)).toBe('a p* b')
    expect(model.findGroupOfTab(next.root, 'p')?.previewTabId).toBeNull()
  })
})

describe('moving', () => {
  // Gaps are counted with the moved tab still in the strip. Gap 3 lies between "c" and "d", so "b"
  // ends up at index 2; gap 2 is right behind "b" itself and leaves the order as it was.
  it.each([
    ['b', 3, 'a c b* d'],
    ['b', 2, 'a b* c d'],
    ['c', 0, 'c* a b d'],
    ['a', undefined, 'a* b c d'],
  ])('%s within its strip to gap %s', (id, gap, expected) => {
    const state = strip('a', 'b', 'c', 'd')
    expect(draw(model.moveTabToGroup(state, id, state.activeGroupId, 'center', gap))).toBe(expected)
  })

  it('keeps pinned and other tabs apart', () => {
    const state = strip('a!', 'b!', 'c', 'd')
    const group = state.activeGroupId
    // Places are limited to the tab's own section: "d" asks for 0 and gets 2, behind both pins,
    // and "a" asks for 9 and gets 1, the last pinned place.
    expect(draw(model.reorderTabInGroup(state, group, 'd', 0))).toBe('a* b d c')
    expect(draw(model.reorderTabInGroup(state, group, 'a', 9))).toBe('b a* c d')
  })

  it('divides the whole workbench, with more room for what was there when the new group lies below', () => {
    const state = beside(strip('a', 'b'), 'right', 'c')
    const move = (zone: SplitSide) => model.moveTabToGroup(state, 'b', model.WORKBENCH_ROOT_DROP_ID, zone)
    expect(draw(move('bottom'))).toBe('[[a* | c*] / b*]')
    expect(draw(move('left'))).toBe('[b* | [a* | c*]]')
    // The ratio is the share of the first half. Below, the old content is first and gets 0.62; on
    // the left, the new group is first and the halves are equal.
    expect(move('bottom').root).toMatchObject({ ratio: 0.62 })
    expect(move('left').root).toMatchObject({ ratio: 0.5 })
  })

  it('does nothing where nothing would change', () => {
    const alone = strip('a')
    const state = beside(strip('a', 'b'), 'right', 'c')
    const own = model.findGroupOfTab(state.root, 'c')!.id
    // Splitting off the only tab of a group would empty that group and end in the same picture.
    // The others fail because the whole workbench has no middle to drop in, "c" is alone in its
    // group, and "gone" names no node.
    expect(model.moveTabToGroup(alone, 'a', model.WORKBENCH_ROOT_DROP_ID, 'left')).toBe(alone)
    expect(model.moveTabToGroup(state, 'b', model.WORKBENCH_ROOT_DROP_ID, 'center')).toBe(state)
    expect(model.moveTabToGroup(state, 'c', own, 'left')).toBe(state)
    expect(model.moveTabToGroup(state, 'b', 'gone', 'left')).toBe(state)
  })
})

it('finds the neighbours of the top left group', () => {
  const column = beside(strip('a'), 'bottom', 'b')
  const group = (state: WorkbenchState, id: string) => model.findGroupOfTab(state.root, id)!.id
  const state = beside(beside(column, 'right', 'c'), 'bottom', 'd')
  expect(draw(state)).toBe('[[[a* / b*] | c*] / d*]')
  expect(model.findSpatialFirstGroupId(state.root)).toBe(group(state, 'a'))
  // On the way down the first halves, the outer column is passed over, the row offers "c", and the
  // inner column does not replace it.
  expect(model.findRightNeighborOfSpatialFirst(state.root)).toBe(group(state, 'c'))
  expect(model.findRightNeighborOfSpatialFirst(column.root)).toBeNull()
  const atTop = ['a', 'b', 'c', 'd'].filter((id) => model.isTopEdgeGroup(state.root, group(state, id)))
  // A row passes the top edge on to both halves, a column only to its upper one, which rules out
  // "b" and "d".
  expect(atTop).toEqual(['a', 'c'])
})

// At 1000 px, 0.22 and 0.78 leave 220 px for the smaller half. At 3000 px that would be about
// 0.07, so the fixed limit of 0.1 holds instead; at 400 px two such halves do not fit, and the
// middle is taken. Columns work alike with 140 px, which 280 px fits exactly twice.
it.each([
  [0.05, 'row', 1000, 0.22],
  [0.95, 'row', 1000, 0.78],
  [0.05, 'row', 3000, 0.1],
  [0.3, 'row', 400, 0.5],
  [0.05, 'col', 1000, 0.14],
  [0.3, 'col', 280, 0.5],
  [0.95, 'col', 0, 0.9],
  [Number.NaN, 'col', 1000, 0.5],
] as const)('limits the ratio %d of a %s to what %d px allow', (ratio, axis, size, expected) => {
  expect(model.clampSplitRatioForSize(ratio, axis, size)).toBeCloseTo(expected)
})

// Absent and null are different things here: a chat must carry `sessionId`, even if null, while a
// schedule may lack its id but not have null there. "constructor" is a name that plain objects
// inherit, so looking up a kind in one must not count it as known.
it.each([
  [true, { kind: 'chat', sessionId: null }],
  [false, { kind: 'chat' }],
  [false, { kind: 'file', filePath: ' ' }],
  [true, { kind: 'asset', assetKey: 'k', name: '' }],
  [false, { kind: 'terminal', instance: 0 }],
  [false, { kind: 'terminal', instance: 1.5 }],
  [false, { kind: 'browser', instance: 1 }],
  [true, { kind: 'schedule' }],
  [false, { kind: 'schedule', scheduleId: null }],
  [false, { kind: 'constructor' }],
  [false, null],
])('answers %s for the target %j', (expected, target) => {
  expect(model.isValidTarget(target)).toBe(expected)
})
