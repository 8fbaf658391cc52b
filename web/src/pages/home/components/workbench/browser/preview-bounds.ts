/** Where the shell may lay a native preview: it covers the page, so it has to keep clear of the sashes. */
import type { BrowserPreviewBounds as Rect } from '@shared/bridge'

type Edges = Record<'left' | 'top' | 'right' | 'bottom', number>

const edgesOf = ({ x, y, width, height }: Rect): Edges => ({
  left: x,
  top: y,
  right: x + width,
  bottom: y + height,
})
const areaOf = ({ left, top, right, bottom }: Edges) => Math.max(0, right - left) * Math.max(0, bottom - top)

const overlap = (a: Edges, b: Edges): Edges => ({
  left: Math.max(a.left, b.left),
  top: Math.max(a.top, b.top),
  right: Math.min(a.right, b.right),
  bottom: Math.min(a.bottom, b.bottom),
})

/** The largest part of `room` that lies on one side of the obstacle. */
function avoid(room: Edges, obstacle: Edges): Edges {
  if (areaOf(overlap(room, obstacle)) === 0) return room
  const sides = [
    { ...room, left: obstacle.right },
    { ...room, right: obstacle.left },
    { ...room, top: obstacle.bottom },
    { ...room, bottom: obstacle.top },
  ]
  return sides.reduce((largest, side) => (areaOf(side) > areaOf(largest) ? side : largest))
}

/** The room in which a sash catches the pointer. A negative inset of its hit layer reaches outward. */
export function sashHitRect({ x, y, width, height }: Rect, insets: Record<keyof Edges, string>): Rect {
  const reach = (side: keyof Edges) => Math.max(0, -Number.parseFloat(insets[side]) || 0)
  return {
    x: x - reach('left'),
    y: y - reach('top'),
    width: width + reach('left') + reach('right'),
    height: height + reach('top') + reach('bottom'),
  }
}

export function previewContentBounds(content: Rect, viewport: Rect, sashes: readonly Rect[]): Rect | null {
  const room = sashes.map(edgesOf).reduce(avoid, overlap(edgesOf(content), edgesOf(viewport)))
  if (areaOf(room) === 0) return null
  return { x: room.left, y: room.top, width: room.right - room.left, height: room.bottom - room.top }
}
