/** The arithmetic of fitting, zooming and placing the tooltip. */
import { clamp } from '@vueuse/core'

export type Point = [x: number, y: number]
export interface Size {
  width: number
  height: number
}
export interface GraphView {
  zoom: number
  center?: Point
  scaleLimit?: { min: number; max: number }
}

const GRAPH_WHEEL_ZOOM_RATE = 0.002
const LINE_PIXELS = 16
const TOOLTIP_DROP = 28
const TOOLTIP_MARGIN = 4
/** Keeps a node's whole disk in sight. In units of the graph. */
const NODE_MARGIN = 24

export function boundsOf(points: readonly Point[]): Size & { center: Point } {
  const rangeOf = (values: number[]) => [Math.min(...values), Math.max(...values)] as const
  const [left, right] = rangeOf(points.map(([x]) => x))
  const [top, bottom] = rangeOf(points.map(([, y]) => y))
  return { width: right - left, height: bottom - top, center: [(left + right) / 2, (top + bottom) / 2] }
}

export function fitGraphToView(
  points: readonly Point[],
  viewport: Size,
  { padding = 0.14, minSpan = 80, minZoom = 0.12, maxZoom = 2 } = {},
): GraphView | undefined {
  if (points.length === 0 || viewport.width <= 0 || viewport.height <= 0) return undefined
  const { width, height, center } = boundsOf(points)
  const fit = Math.min(viewport.width / Math.max(width, minSpan), viewport.height / Math.max(height, minSpan))
  return { zoom: clamp(0.92 * (1 - 2 * padding) * fit, minZoom, maxZoom), center }
}

/** The centre of the view, or the nearest one from which a node is in sight. */
export function centerWithNode(points: readonly Point[], center: Point, zoom: number, viewport: Size): Point {
  const reach = (side: number) => Math.max(0, side / zoom / 2 - NODE_MARGIN)
  const [reachX, reachY] = [reach(viewport.width), reach(viewport.height)]
  let nearest = center
  let shortest = Infinity
  for (const [x, y] of points) {
    const moved: Point = [clamp(center[0], x - reachX, x + reachX), clamp(center[1], y - reachY, y + reachY)]
    const distance = Math.hypot(moved[0] - center[0], moved[1] - center[1])
    if (distance < shortest) [nearest, shortest] = [moved, distance]
  }
  return nearest
}

/** The factor by which a turn of the wheel zooms. By `deltaMode`, `deltaY` counts pixels, lines or pages. */
export function wheelZoomScale(
  deltaY: number,
  deltaMode: number,
  viewportHeight: number,
  rate = GRAPH_WHEEL_ZOOM_RATE,
) {
  const unit = [1, LINE_PIXELS, viewportHeight][deltaMode] ?? 1
  return Math.exp(-rate * deltaY * unit)
}

/** Centres the tooltip under a node, inside the chart. If too large, its top left corner stays in sight. */
export function tooltipUnder([x, y]: Point, tooltip: Size, chart: Size): Point {
  const within = (value: number, room: number) =>
    Math.max(TOOLTIP_MARGIN, Math.min(value, room - TOOLTIP_MARGIN))
  return [
    within(x - tooltip.width / 2, chart.width - tooltip.width),
    within(y + TOOLTIP_DROP, chart.height - tooltip.height),
  ]
}
