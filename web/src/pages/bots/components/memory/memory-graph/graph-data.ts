/** A bot's memory graph as the server sends it, and the choice of the links that are drawn. */
import { getBotsByBotIdMemoryGraph, type MemoryGraphEdge, type MemoryGraphNode } from '@tavro/sdk'
import { computed, ref, shallowRef } from 'vue'
import { createGeneration } from '@/utils/generation'
import { isSameJson } from '@/utils/records'

export interface MemoryGraph {
  nodes: MemoryGraphNode[]
  edges: MemoryGraphEdge[]
}
export type GraphNode = MemoryGraphNode & { id: string }
export type EdgeCandidate = MemoryGraphEdge & { source: string; target: string; strength: number }

const RELATIONS = new Map([
  ['refs', { weight: 1.2, rank: 0 }],
  ['same_profile', { weight: 1, rank: 1 }],
  ['same_topic', { weight: 0.8, rank: 2 }],
  ['same_day', { weight: 0.5, rank: 3 }],
])

const graphRelWeight = (rel = '') => RELATIONS.get(rel)?.weight ?? 0.4
const graphRelRank = (rel = '') => RELATIONS.get(rel)?.rank ?? 100

const normalizeGraph = (data?: Partial<MemoryGraph>): MemoryGraph => ({
  nodes: data?.nodes ?? [],
  edges: data?.edges ?? [],
})

const graphEdgeStrength = ({ weight, count, rel }: MemoryGraphEdge) =>
  [weight, count].map(Number).find((value) => Number.isFinite(value) && value > 0) ?? graphRelWeight(rel)

export const toGraphEdgeCandidates = (edges: readonly MemoryGraphEdge[]): EdgeCandidate[] =>
  edges.flatMap((edge) => {
    const { source, target } = edge
    return source && target ? [{ ...edge, source, target, strength: graphEdgeStrength(edge) }] : []
  })

const compareTexts = (a: string, b: string) => Number(a > b) - Number(a < b)
const byEnds = (a: EdgeCandidate, b: EdgeCandidate) =>
  compareTexts(a.source, b.source) || compareTexts(a.target, b.target)
const byRank = (a: EdgeCandidate, b: EdgeCandidate) => graphRelRank(a.rel) - graphRelRank(b.rel)
const compareGraphEdges = (a: EdgeCandidate, b: EdgeCandidate) =>
  b.strength - a.strength || byRank(a, b) || byEnds(a, b)

/** Picks the strongest links, up to `maxPerNode` at each end. All links together would be unreadable. */
export function selectVisibleGraphEdges(edges: readonly EdgeCandidate[], maxPerNode = 4): EdgeCandidate[] {
  const used = new Map<string, number>()
  const shown: EdgeCandidate[] = []
  for (const edge of [...edges].sort(compareGraphEdges)) {
    const ends = [...new Set([edge.source, edge.target])]
    if (ends.some((id) => (used.get(id) ?? 0) >= maxPerNode)) continue
    for (const id of ends) used.set(id, (used.get(id) ?? 0) + 1)
    shown.push(edge)
  }
  return shown.sort((a, b) => byEnds(a, b) || byRank(a, b))
}

export const neighborIdsFor = (edges: readonly EdgeCandidate[], nodeId: string) =>
  new Set(
    edges.flatMap(({ source, target }) => (source === nodeId ? [target] : target === nodeId ? [source] : [])),
  )

/** The chart needs an id for each node, and fails on a repeated one. */
const drawableNodes = (nodes: readonly MemoryGraphNode[]): GraphNode[] => [
  ...new Map(
    nodes.flatMap((node) => (node.id ? [[node.id, { ...node, id: node.id }] as const] : [])),
  ).values(),
]

export function useMemoryGraphData(botId: () => string) {
  const loading = ref(true)
  const graphData = shallowRef<MemoryGraph>()
  const failure = shallowRef<unknown>()
  const loads = createGeneration()

  /** In the background, the present graph stays until there is another one. */
  async function fetchGraph({ inBackground = false } = {}) {
    const isCurrent = loads.supersede()
    const shown = inBackground ? graphData.value : undefined
    loading.value = !shown
    failure.value = undefined
    try {
      const { data } = await getBotsByBotIdMemoryGraph({ path: { bot_id: botId() }, throwOnError: true })
      if (!isCurrent()) return
      const graph = normalizeGraph(data)
      if (!isSameJson(graph, shown)) graphData.value = graph
    } catch (error) {
      if (!isCurrent()) return
      console.error('[memory] loading the graph failed', error)
      if (shown) return
      graphData.value = undefined
      failure.value = error
    }
    loading.value = false
  }

  return {
    loading,
    failure,
    graphData,
    nodes: computed(() => drawableNodes(graphData.value?.nodes ?? [])),
    visibleGraphEdges: computed(() =>
      selectVisibleGraphEdges(toGraphEdgeCandidates(graphData.value?.edges ?? [])),
    ),
    fetchGraph,
  }
}
