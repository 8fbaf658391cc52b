/*
 * Builds a small workbench in the page out of marked elements with fixed boxes, then asks
 * resolveDropTarget where given points land. The probe helper fills in an unpinned drag and a
 * layout that reads the same group table as the page, so indexes and boxes agree. The cases cover
 * the target, the rectangle that is drawn for it, and the scrolling that resolving a point causes.
 */
import { beforeEach, expect, it } from 'vitest'
import { type DropProbe, resolveDropTarget } from './drop-targets'

/**
 * The pinned tab stands first in its group, as the insert index for unpinned tabs is counted from
 * the number of pinned ones.
 */
const groups: Record<string, string[]> = { left: ['pin', 'a', 'b'], right: ['c'] }

function add(parent: Element, attributes: Record<string, string>, ...box: number[]) {
  const element = parent.appendChild(document.createElement('div'))
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
  // A fixed box replaces the measured one, so the coordinates in the cases don't depend on styles
  // or on a layout engine.
  element.getBoundingClientRect = () => new DOMRect(...box)
  return element
}

/** Two groups of 500 by 800 beside each other, with tabs of 100. */
beforeEach(() => {
  document.body.replaceChildren()
  const root = add(document.body, { class: 'workbench-root' }, 0, 0, 1000, 800)
  Object.entries(groups).forEach(([id, tabIds], index) => {
    const left = index * 500
    const header = add(root, { 'data-workbench-header-group-id': id }, left, 0, 500, 40)
    tabIds.forEach((tabId, at) =>
      add(header, { 'data-workbench-tab-id': tabId }, left + at * 100, 8, 100, 32),
    )
    add(root, { 'data-workbench-slot-group-id': id }, left, 40, 500, 760)
  })
})

function probe(
  x: number,
  y: number,
  { isMobile = false, ...more }: Partial<DropProbe> & { isMobile?: boolean } = {},
) {
  const layout = {
    isMobile: () => isMobile,
    getGroupTabIds: (id: string) => groups[id] ?? [],
    isTabPinned: (id: string) => id === 'pin',
  }
  return resolveDropTarget({ x, y, pinned: false, layout, ...more })
}

// For x = 160 the middle of "a" at 150 is passed and that of "b" at 250 is not, so the place is 1
// among the unpinned tabs, and 2 with the pinned one before them.
it.each<[string, Parameters<typeof probe>, string]>([
  ['over pinned tabs, behind them', [10, 20], 'left center 1'],
  ['before the first tab whose middle is to the right', [160, 20], 'left center 2'],
  ['behind the last tab', [400, 20], 'left center 3'],
  ['among the pinned tabs for a pinned one', [400, 20, { pinned: true }], 'left center 1'],
  ['first in a strip without pinned tabs for a pinned one', [900, 20, { pinned: true }], 'right center 0'],
  ['on the side in a corner', [100, 60], 'left left'],
  ['on the top', [250, 60], 'left top'],
  ['nowhere in the middle of its own group', [250, 400, { sourceGroupId: 'left' }], ''],
  ['beside its own group', [450, 400, { sourceGroupId: 'left' }], 'left right'],
  ['nowhere beside the group that it is alone in', [550, 400, { sourceGroupId: 'right' }], ''],
  ['below everything, also in a corner', [2, 790], '__root__ bottom'],
  ['right of everything', [990, 400], '__root__ right'],
  ['on the group just below the headers', [990, 41], 'right right'],
  ['always in the middle in a narrow window', [990, 790, { isMobile: true }], 'right center'],
  ['nowhere outside', [-5, 400], ''],
])('lands %s', (_case, given, place) => {
  const target = probe(...given)
  // Joining turns undefined parts into empty text, so a missing target reads as '' and one without
  // an index has just two words.
  expect([target?.groupId, target?.zone, target?.insertIndex].join(' ').trim()).toBe(place)
})

it('marks the room that the drop will take', () => {
  // The point is within 16 pixels of the bottom at 800, and the new group gets the lower 304 of
  // those 800 pixels.
  expect(probe(500, 795)?.rect).toEqual({ left: 0, top: 496, width: 1000, height: 304 })
  // The line is centred on the left edge of "b" at 200, and leaves out 4 pixels at both ends of a
  // tab that is 32 high.
  expect(probe(160, 20)?.rect).toEqual({ left: 199, top: 12, width: 2, height: 24 })
})

it('scrolls an overflowing strip by one step for each move near its end, and no further than it reaches', () => {
  const scroller = add(
    document.querySelector('[data-workbench-header-group-id]')!,
    { 'data-workbench-tab-scroller': '' },
    100,
    0,
    200,
    40,
  )
  Object.defineProperties(scroller, { scrollWidth: { value: 220 }, clientWidth: { value: 200 } })
  // The strip spans 100 to 300 and can scroll by 20: two moves at its right end give 12 and then
  // 20 instead of 24, the middle changes nothing, and the left end goes back by 12 to 8.
  const offsets = [290, 290, 200, 110].map((x) => probe(x, 20) && scroller.scrollLeft)
  expect(offsets).toEqual([12, 20, 20, 8])
})
