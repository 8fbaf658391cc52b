/**
 * Places the nodes: all push each other away, links pull like springs, and gravity keeps the whole together. The
 * chart's own force layout runs in one piece, and stops the page for seconds with a few hundred nodes.
 */
import { clamp } from '@vueuse/core'
import type { EdgeCandidate } from './graph-data'
import type { Point } from './graph-geometry'

const REPULSION = 200
const GRAVITY = 0.08
const LINK_LENGTH = { strongest: 60, weakest: 160 }
const STEPS = { least: 40, most: 250 }
/** Each step compares all pairs of nodes, so a large graph gets fewer steps. */
const PAIR_BUDGET = 30_000_000
const PAIRS_BETWEEN_PAUSES = 50_000
const FIRST_HEAT = 0.6
const LAST_HEAT = 0.02

function springsOf(ids: readonly string[], edges: readonly EdgeCandidate[]) {
  const indexes = new Map(ids.map((id, index) => [id, index]))
  const strengths = edges.map(({ strength }) => strength)
  const weakest = Math.min(...strengths)
  const range = Math.max(...strengths) - weakest
  return edges.flatMap(({ source, target, strength }) => {
    const from = indexes.get(source)
    const to = indexes.get(target)
    const share = range > 0 ? (strength - weakest) / range : 0.5
    const length = LINK_LENGTH.weakest + share * (LINK_LENGTH.strongest - LINK_LENGTH.weakest)
    return from === undefined || to === undefined ? [] : [{ from, to, length }]
  })
}

/** Adds the push between one node and each later one. Both lists hold x and y by turns. */
function repel(places: Float64Array, pushes: Float64Array, node: number) {
  const own = 2 * node
  const x = places[own]!
  const y = places[own + 1]!
  for (let other = own + 2; other < places.length; other += 2) {
    const dx = x - places[other]!
    const dy = y - places[other + 1]!
    // The addend keeps two nodes that nearly touch from being flung away.
    const force = (2 * REPULSION) / (dx * dx + dy * dy + 25)
    pushes[own]! += dx * force
    pushes[own + 1]! += dy * force
    pushes[other]! -= dx * force
    pushes[other + 1]! -= dy * force
  }
}

function pull(places: Float64Array, springs: ReturnType<typeof springsOf>, heat: number) {
  for (const { from, to, length } of springs) {
    const dx = places[2 * to]! - places[2 * from]!
    const dy = places[2 * to + 1]! - places[2 * from + 1]!
    const distance = Math.sqrt(dx * dx + dy * dy) || 1
    const share = (heat * (distance - length)) / distance / 2
    places[2 * from]! += dx * share
    places[2 * from + 1]! += dy * share
    places[2 * to]! -= dx * share
    places[2 * to + 1]! -= dy * share
  }
}

/** Yields wherever the caller may pause. The same graph always gets the same positions. */
export function* layOutGraph(
  ids: readonly string[],
  edges: readonly EdgeCandidate[],
): Generator<void, Map<string, Point>> {
  const count = ids.length
  const springs = springsOf(ids, edges)
  // The circle on which gravity and repulsion are about in balance.
  const radius = Math.sqrt((REPULSION * count) / GRAVITY)
  const places = Float64Array.from(
    ids.flatMap((_, index) => {
      const angle = (2 * Math.PI * index) / count
      return [radius * Math.cos(angle), radius * Math.sin(angle)]
    }),
  )
  const pushes = new Float64Array(places.length)
  const steps = clamp(Math.round((2 * PAIR_BUDGET) / count ** 2), STEPS.least, STEPS.most)
  const nodesBetweenPauses = Math.ceil(PAIRS_BETWEEN_PAUSES / count)

  for (let step = 0; step < steps; step++) {
    const heat = FIRST_HEAT * (LAST_HEAT / FIRST_HEAT) ** (step / steps)
    pushes.fill(0)
    for (let node = 0; node < count; node++) {
      repel(places, pushes, node)
      if (node % nodesBetweenPauses === 0) yield
    }
    for (let index = 0; index < places.length; index++) {
      places[index]! += heat * (pushes[index]! - GRAVITY * places[index]!)
    }
    pull(places, springs, heat)
  }
  return new Map(ids.map((id, index) => [id, [places[2 * index]!, places[2 * index + 1]!]]))
}
