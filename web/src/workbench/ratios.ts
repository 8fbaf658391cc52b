import { clamp } from '@vueuse/core'
import { mapNode } from './tree'
import type { SplitAxis, WorkbenchState } from './types'

export const WORKBENCH_MIN_RATIO = 0.1
export const WORKBENCH_MAX_RATIO = 0.9
export const EVEN_RATIO = 0.5
/** The smallest pane that is still of use, across a row and across a column. */
const MIN_PANE_PX: Record<SplitAxis, number> = { row: 220, col: 140 }

export function clampRatio(ratio: number): number {
  return Number.isFinite(ratio) ? clamp(ratio, WORKBENCH_MIN_RATIO, WORKBENCH_MAX_RATIO) : EVEN_RATIO
}

/** A ratio that leaves both panes their smallest size, or an even one where there is no room for that. */
export function clampSplitRatioForSize(ratio: number, axis: SplitAxis, containerPx: number): number {
  const minimum = MIN_PANE_PX[axis]
  if (!Number.isFinite(containerPx) || containerPx <= 2 * minimum) {
    return containerPx > 0 ? EVEN_RATIO : clampRatio(ratio)
  }
  const lowest = Math.max(WORKBENCH_MIN_RATIO, minimum / containerPx)
  return clamp(Number.isFinite(ratio) ? ratio : EVEN_RATIO, lowest, 1 - lowest)
}

export function setSplitRatio(state: WorkbenchState, splitId: string, ratio: number): WorkbenchState {
  const next = clampRatio(ratio)
  const root = mapNode(state.root, splitId, (node) =>
    node.kind === 'split' && node.ratio !== next ? { ...node, ratio: next } : node,
  )
  return root === state.root ? state : { ...state, root }
}
