/** Finds the parts of the workbench in the page by the markers that the frame puts on them. */

const all = (within: ParentNode, selector: string) => [...within.querySelectorAll<HTMLElement>(selector)]

export const queryHeaders = () => all(document, '[data-workbench-header-group-id]')
export const querySlots = () => all(document, '[data-workbench-slot-group-id]')
export const queryScroller = (header: Element) =>
  header.querySelector<HTMLElement>('[data-workbench-tab-scroller]')

export const tabIdOf = (tab: HTMLElement) => tab.dataset.workbenchTabId ?? ''

/** A header's pinned tabs, or its other ones, without those that are animating out. */
export const queryTabs = (header: Element, pinned: boolean, isTabPinned: (tabId: string) => boolean) =>
  all(header, '[data-workbench-tab-id]:not(.wb-tab-leave-active)').filter(
    (tab) => isTabPinned(tabIdOf(tab)) === pinned,
  )

/** The box of an element; null when that is missing or hidden. */
export function visibleBox(element: Element | null | undefined): DOMRect | null {
  const box = element?.getBoundingClientRect()
  return box && box.width > 0 && box.height > 0 ? box : null
}

export const contains = (box: DOMRect, x: number, y: number, slackY = 0) =>
  x >= box.left && x <= box.right && y >= box.top - slackY && y <= box.bottom + slackY
