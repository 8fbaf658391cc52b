import { onScopeDispose, shallowRef } from 'vue'
import { createGeneration } from '@/utils/generation'
import { takeTurn } from '@/utils/take-turn'
import { layOutGraph } from './force-layout'
import type { EdgeCandidate, GraphNode } from './graph-data'
import type { Point } from './graph-geometry'

const TURN_MS = 16

/** The nodes' positions; undefined while they are computed, in short turns that keep the page responsive. */
export function useMemoryGraphLayout(nodes: readonly GraphNode[], edges: readonly EdgeCandidate[]) {
  const nodePositions = shallowRef<ReadonlyMap<string, Point>>()
  const life = createGeneration()
  onScopeDispose(life.advance)

  async function layOut() {
    const isWanted = life.begin()
    const layout = layOutGraph(
      nodes.map(({ id }) => id),
      edges,
    )
    while (isWanted() && !nodePositions.value) {
      await takeTurn()
      const pauseAt = performance.now() + TURN_MS
      let progress = layout.next()
      while (!progress.done && performance.now() < pauseAt) progress = layout.next()
      if (progress.done) nodePositions.value = progress.value
    }
  }
  void layOut()

  return nodePositions
}
