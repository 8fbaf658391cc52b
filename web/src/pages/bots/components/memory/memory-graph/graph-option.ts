/** How the memory graph looks, as one option for the chart. */
import type { MemoryGraphNode } from '@tavro/sdk'
import { clamp } from '@vueuse/core'
import { escapeHtml } from '@/utils/escape-html'
import { firstText } from '@/utils/records'
import { type EdgeCandidate, type GraphNode, neighborIdsFor } from './graph-data'
import { boundsOf, type GraphView, type Point } from './graph-geometry'
import type { Accent, MemoryGraphTheme } from './graph-theme'

export const MEMORY_GRAPH_SERIES_ID = 'memory-graph'
const LABEL_ZOOM_FADE_START = 1.2
const LABEL_ZOOM_FADE_FULL = 1.85
const DIMMED_OPACITY = 0.22
/** Below this zoom a node's core is less than two pixels wide. */
export const OVERVIEW_ZOOM = 0.3

export type TooltipPositioner = (
  pointer: Point,
  item: { dataIndex: number },
  element: unknown,
  rect: unknown,
  size: { contentSize: Point },
) => Point

export interface MemoryGraphInput {
  theme: MemoryGraphTheme
  nodes: readonly GraphNode[]
  edges: readonly EdgeCandidate[]
  hoveredNodeId?: string
  /** The result of `labelOpacityForZoom`. */
  labelOpacity: number
  /** From afar, nodes are solid dots: their pale disks would vanish among the links. */
  isOverview?: boolean
  nodePositions: ReadonlyMap<string, Point>
  view: GraphView
  tooltipPosition?: TooltipPositioner
}

const nodeCaption = ({ memory, label, subject, topic }: MemoryGraphNode) =>
  firstText(memory, label, subject, topic)

const truncateLabel = (text: string, max = 20) => (text.length <= max ? text : `${text.slice(0, max - 1)}…`)

const isTechnicalSlug = (text: string) => /^mem[-_]/i.test(text)

export const labelOpacityForZoom = (zoom: number) =>
  clamp((zoom - LABEL_ZOOM_FADE_START) / (LABEL_ZOOM_FADE_FULL - LABEL_ZOOM_FADE_START), 0, 1)

const escapeTooltip = (text: string) => escapeHtml(text).replaceAll('\n', '<br>')

const formatNodeTooltipHtml = (caption: string) =>
  caption &&
  `<div style="max-width:20rem;white-space:normal;overflow-wrap:anywhere">${escapeTooltip(caption)}</div>`

export const graphNodeSize = (count = 1) =>
  Number.isFinite(Number(count)) && count > 1 ? Math.min(48, 34 + 5 * Math.log2(count)) : 34

/** The same subject always gets the same colour. */
export function subjectAccent(subject: string, { palette, fallback }: MemoryGraphTheme): Accent {
  let hash = 0
  for (let index = 0; index < subject.length; index++)
    hash = (Math.imul(hash, 31) + subject.charCodeAt(index)) | 0
  return (subject && palette[Math.abs(hash) % palette.length]) || fallback
}

const parseRgbChannels = (color: string) =>
  /^rgba?\(\s*([\d.]+)\s*,\s*([\d.]+)\s*,\s*([\d.]+)/i.exec(color)?.slice(1).join(', ')

function particleItemStyle(accent: Accent) {
  const disk = parseRgbChannels(accent.disk) ?? parseRgbChannels(accent.core) ?? '182, 212, 243'
  const core = parseRgbChannels(accent.core) ?? disk
  const colorStops = [
    ...[0, 0.13].map((offset) => ({ offset, color: `rgb(${core})` })),
    ...[0.14, 1].map((offset) => ({ offset, color: `rgba(${disk}, 0.30)` })),
  ]
  return { color: { type: 'radial', x: 0.5, y: 0.5, r: 0.5, colorStops }, borderWidth: 0 }
}

const graphEdgeWidth = (strength: number) => Math.min(3, 0.8 + 0.55 * Math.log2(strength + 1))
const graphEdgeOpacity = (strength: number) => Math.min(0.72, 0.32 + 0.08 * Math.log2(strength + 1))

function linkOpacity({ source, target, strength }: EdgeCandidate, focusId: string | undefined) {
  const opacity = graphEdgeOpacity(strength)
  if (!focusId) return opacity
  return source === focusId || target === focusId ? Math.min(0.78, 1.15 * opacity) : 0.05
}

const buildGraphLinks = (edges: readonly EdgeCandidate[], focusId: string | undefined) =>
  edges.map((edge) => ({
    source: edge.source,
    target: edge.target,
    lineStyle: { width: graphEdgeWidth(edge.strength), opacity: linkOpacity(edge, focusId) },
    emphasis: { disabled: true },
    tooltip: { show: false },
  }))

/** The chart stretches pinned nodes over the series' box. In a box of their own size, zoom 1 is one pixel to a unit. */
function boxOf(positions: ReadonlyMap<string, Point>) {
  const { width, height } = boundsOf([...positions.values()])
  // The chart counts an empty span as two units.
  return { left: 'center', top: 'middle', width: width || 2, height: height || 2 }
}

export function buildMemoryGraphOption(input: MemoryGraphInput) {
  const { theme, nodes, edges, hoveredNodeId, labelOpacity, nodePositions, view } = input
  const { fontFamily } = theme
  const inFocus = hoveredNodeId ? neighborIdsFor(edges, hoveredNodeId).add(hoveredNodeId) : undefined
  const captionAt = (index: number) => nodeCaption(nodes[index] ?? {})

  const data = nodes.map((node) => {
    const [x, y] = nodePositions.get(node.id) ?? []
    const accent = subjectAccent(firstText(node.subject, node.slug, node.topic), theme)
    return {
      id: node.id,
      name: node.id,
      symbolSize: graphNodeSize(node.count),
      itemStyle: {
        ...(input.isOverview ? { color: accent.core } : particleItemStyle(accent)),
        opacity: !inFocus || inFocus.has(node.id) ? 1 : DIMMED_OPACITY,
      },
      x,
      y,
    }
  })

  // Both formatters are functions: as a template, a memory's "{b}" would be expanded.
  return {
    animation: false,
    tooltip: {
      trigger: 'item',
      confine: true,
      transitionDuration: 0,
      backgroundColor: theme.tooltip,
      borderWidth: 0,
      padding: [4, 8],
      textStyle: { color: theme.tooltipForeground, fontSize: 12, fontWeight: 500, fontFamily },
      extraCssText: 'border-radius: var(--radius-sm); box-shadow: none;',
      position: input.tooltipPosition,
      formatter: ({ dataType, dataIndex }: { dataType?: string; dataIndex: number }) =>
        dataType === 'edge' ? '' : formatNodeTooltipHtml(captionAt(dataIndex)),
    },
    series: [
      {
        id: MEMORY_GRAPH_SERIES_ID,
        type: 'graph',
        layout: 'none',
        ...boxOf(nodePositions),
        ...view,
        roam: true,
        roamTrigger: 'global',
        draggable: false,
        nodeScaleRatio: 1,
        cursor: 'default',
        symbol: 'circle',
        emphasis: { disabled: true },
        lineStyle: { color: theme.line, width: 1, curveness: 0 },
        label: {
          show: !hoveredNodeId && labelOpacity > 0.02,
          opacity: labelOpacity,
          position: 'bottom',
          distance: 6,
          fontSize: 11,
          fontFamily,
          color: theme.label,
          formatter({ dataIndex }: { dataIndex: number }) {
            const caption = captionAt(dataIndex)
            return isTechnicalSlug(caption) ? '' : truncateLabel(caption.replace(/\s+/g, ' '))
          },
        },
        data,
        links: buildGraphLinks(edges, hoveredNodeId),
      },
    ],
  }
}
