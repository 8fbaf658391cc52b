import type { Virtualizer } from '@tanstack/vue-virtual'

/** A row's height for a virtual list. One that isn't laid out keeps the height that it had. */
export function measureVirtualRow(
  element: Element,
  entry: ResizeObserverEntry | undefined,
  virtualizer: Virtualizer<HTMLElement, Element>,
): number {
  const height = entry?.borderBoxSize?.[0]?.blockSize ?? element.getBoundingClientRect().height
  if (height > 0) return Math.round(height)
  const index = virtualizer.indexFromElement(element)
  return virtualizer.measurementsCache[index]?.size ?? virtualizer.options.estimateSize(index)
}
