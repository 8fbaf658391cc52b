import { useTimeoutFn } from '@vueuse/core'
import type { EChartsType } from 'echarts/core'
import { type Ref, ref, shallowRef } from 'vue'
import { readNodePosition, readSeriesCenter, readSeriesZoom } from './chart-internals'
import type { GraphNode } from './graph-data'
import { fitGraphToView, type GraphView, isLayoutCaptureReady, type Point } from './graph-geometry'

const LAST_ATTEMPT = 24
const QUICK_ATTEMPTS = 4

/** The force layout runs once. Its result is pinned, so that the graph never moves by itself. */
export function useMemoryGraphLayout(
  chart: Readonly<Ref<EChartsType | undefined>>,
  nodes: readonly GraphNode[],
) {
  const nodePositions = shallowRef<ReadonlyMap<string, Point>>()
  const graphZoom = ref(1)
  /** Not reactive: the chart pans by itself, and a new option for each step of a drag would only slow it down. */
  const view: GraphView = { zoom: 1 }

  function captureLayoutPositions(shown: EChartsType) {
    const positions = new Map<string, Point>()
    for (const [index, { id }] of nodes.entries()) {
      const position = readNodePosition(shown, index)
      if (position) positions.set(id, position)
    }
    if (!isLayoutCaptureReady(positions.size, nodes.length)) return
    Object.assign(
      view,
      fitGraphToView([...positions.values()], { width: shown.getWidth(), height: shown.getHeight() }),
    )
    graphZoom.value = view.zoom
    nodePositions.value = positions
  }

  const retryDelay = ref(0)
  const retry = useTimeoutFn(scheduleLayoutCapture, retryDelay, { immediate: false })

  function scheduleLayoutCapture(attempt: number) {
    if (chart.value && !nodePositions.value) captureLayoutPositions(chart.value)
    if (nodePositions.value || attempt === LAST_ATTEMPT) return
    retryDelay.value = attempt < QUICK_ATTEMPTS ? 120 : 250
    retry.start(attempt + 1)
  }

  function syncViewFromChart() {
    if (!chart.value) return
    view.zoom = readSeriesZoom(chart.value)
    view.center = readSeriesCenter(chart.value) ?? view.center
    graphZoom.value = view.zoom
  }

  return { nodePositions, graphZoom, view, scheduleLayoutCapture, syncViewFromChart }
}
