import type { MemoryGraphEdge } from '@tavro/sdk'
import { expect, it } from 'vitest'
import { layOutGraph } from './force-layout'
import { selectVisibleGraphEdges, toGraphEdgeCandidates } from './graph-data'
import { centerWithNode, fitGraphToView, type Point, tooltipUnder, wheelZoomScale } from './graph-geometry'
import {
  buildMemoryGraphOption,
  graphNodeSize,
  labelOpacityForZoom,
  type MemoryGraphInput,
  subjectAccent,
} from './graph-option'

const link = ([source, target]: string, more: MemoryGraphEdge = {}) => ({ source, target, ...more })
const accent = (red: number) => ({ core: `rgb(${red}, 0, 0)`, disk: '#b6d4f3' })
const theme = {
  palette: [0, 1, 2, 3, 4, 5, 6, 7].map(accent),
  fallback: accent(99),
  line: 'gray',
  tooltip: 'black',
  tooltipForeground: 'white',
  label: 'black',
  fontFamily: 'inherit',
}

it('takes the strength of a link from its weight, its count or its kind', () => {
  const edges = [
    link('ab', { weight: 3, count: 2 }),
    link('ab', { weight: -1, count: 2 }),
    link('ab', { weight: 0, rel: 'refs' }),
    link('ab', { rel: 'constructor' }),
    link('a'),
  ]
  expect(toGraphEdgeCandidates(edges).map(({ strength }) => strength)).toEqual([3, 2, 1.2, 0.4])
})

it('shows the strongest links while both ends have room', () => {
  const edges = toGraphEdgeCandidates([
    link('ha', { weight: 1, rel: 'same_day' }),
    link('hb', { weight: 1, rel: 'refs' }),
    link('hc', { weight: 2 }),
    link('hh', { weight: 3 }),
    link('cx', { weight: 5 }),
    link('cy', { weight: 5 }),
  ])
  expect(selectVisibleGraphEdges(edges, 2).map(({ source, target }) => source + target)).toEqual([
    'cx',
    'cy',
    'hb',
    'hh',
  ])
})

function layOut(ids: string[], links: MemoryGraphEdge[]) {
  const layout = layOutGraph(ids, toGraphEdgeCandidates(links))
  for (;;) {
    const progress = layout.next()
    if (progress.done) return progress.value
  }
}

it('lays linked nodes side by side, the strongly linked closest, and none on another', () => {
  const ids = 'abcdef'.split('')
  const positions = layOut(ids, [
    link('ad', { weight: 3 }),
    link('be', { weight: 1 }),
    link('cc'),
    link('fz'),
  ])
  function distance(from: string, to: string) {
    const [[x1, y1], [x2, y2]] = [positions.get(from)!, positions.get(to)!]
    return Math.hypot(x1 - x2, y1 - y2)
  }
  expect(distance('a', 'd')).toBeLessThan(90)
  expect(distance('b', 'e')).toBeGreaterThan(130)
  const all = ids.flatMap((from, index) => ids.slice(index + 1).map((to) => distance(from, to)))
  expect(Math.min(...all)).toBeGreaterThan(48)
  expect(layOut(['alone'], []).get('alone')?.every(Number.isFinite)).toBe(true)
})

it('fits, zooms and keeps the tooltip inside', () => {
  const viewport = { width: 800, height: 480 }
  const corners: Point[] = [
    [0, 0],
    [1000, 200],
  ]
  expect(fitGraphToView(corners, viewport)).toEqual({ zoom: expect.closeTo(0.53), center: [500, 100] })
  expect(fitGraphToView([[5, 5]], viewport)?.zoom).toBe(2)
  expect(fitGraphToView(corners, { width: 0, height: 480 })).toBeUndefined()
  expect(wheelZoomScale(3, 1, 480)).toBeCloseTo(0.908)
  expect(tooltipUnder([790, 470], { width: 100, height: 20 }, viewport)).toEqual([696, 456])
  expect(tooltipUnder([400, 100], { width: 900, height: 20 }, viewport)).toEqual([4, 128])
})

it('keeps a node in sight, however far one zooms or drags', () => {
  const nodes: Point[] = [
    [0, 0],
    [1000, 200],
  ]
  const viewport = { width: 800, height: 480 }
  expect(centerWithNode(nodes, [300, 100], 1, viewport)).toEqual([300, 100])
  expect(centerWithNode(nodes, [900, -500], 1, viewport)).toEqual([900, -16])
  expect(centerWithNode(nodes, [500, 100], 40, viewport)).toEqual(nodes[0])
})

it('sizes nodes by count and colours them by subject', () => {
  expect([undefined, 0, 2, 4, 70].map((count) => graphNodeSize(count))).toEqual([34, 34, 39, 44, 48])
  expect(['work', 'family', 'travel', ''].map((subject) => subjectAccent(subject, theme))).toEqual(
    [1, 4, 6, 99].map(accent),
  )
})

function draw(more: Partial<MemoryGraphInput>) {
  const nodes = [
    { id: 'a', memory: '<img src=x> & "{b}"\nand a second line' },
    { id: 'b', label: 'MEM_42' },
    { id: 'c' },
  ]
  const nodePositions = new Map(nodes.map(({ id }, index): [string, Point] => [id, [index * 100, 0]]))
  const edges = toGraphEdgeCandidates([link('ab', { weight: 1 }), link('bc', { weight: 1 })])
  const { tooltip, series } = buildMemoryGraphOption({
    theme,
    nodes,
    edges,
    nodePositions,
    view: { zoom: 1 },
    labelOpacity: 1,
    ...more,
  })
  return { tooltip, ...series[0]! }
}

it("shows a memory's text as text, and captions only from close up", () => {
  const { tooltip, label } = draw({})
  expect(tooltip.formatter({ dataIndex: 0 })).toContain('&lt;img src=x&gt; &amp; &quot;{b}&quot;<br>and')
  expect([0, 1].map((dataIndex) => label.formatter({ dataIndex }))).toEqual(['<img src=x> & "{b}"…', ''])
  expect([1.2, 1.5].map((zoom) => draw({ labelOpacity: labelOpacityForZoom(zoom) }).label.show)).toEqual([
    false,
    true,
  ])
})

it('fades all that is not linked to the hovered node', () => {
  const { data, links, label } = draw({ hoveredNodeId: 'a' })
  expect(data.map(({ itemStyle }) => itemStyle.opacity)).toEqual([1, 1, 0.22])
  expect(links.map(({ lineStyle }) => lineStyle.opacity)).toEqual([expect.closeTo(0.46), 0.05])
  expect(label.show).toBe(false)
})
