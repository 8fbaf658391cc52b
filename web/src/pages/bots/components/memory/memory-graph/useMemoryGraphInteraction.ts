import { useEventListener, useTimeoutFn } from '@vueuse/core'
import type { ECElementEvent, EChartsType } from 'echarts/core'
import { type Ref, ref, shallowRef } from 'vue'
import { readNodePixel } from './chart-internals'
import type { GraphNode } from './graph-data'
import { type Point, tooltipUnder, wheelZoomScale } from './graph-geometry'
import { MEMORY_GRAPH_SERIES_ID, type TooltipPositioner } from './graph-option'

/** A highlight outlasts the pointer by this time, or the whole graph would flash up between two nodes. */
const HOVER_CLEAR_MS = 40
const DRAG_PIXELS = 3

/** Hover, tooltip, wheel and the cursor of a drag. The chart does the panning itself. */
export function useMemoryGraphInteraction(
  chart: Readonly<Ref<EChartsType | undefined>>,
  nodes: readonly GraphNode[],
) {
  const hoveredNodeId = ref<string>()
  const delayedClear = useTimeoutFn(clearHover, HOVER_CLEAR_MS, { immediate: false })

  function clearHover() {
    delayedClear.stop()
    hoveredNodeId.value = undefined
  }

  function enterItem({ dataType, dataIndex }: ECElementEvent) {
    if (dataType !== 'node') return
    delayedClear.stop()
    hoveredNodeId.value = nodes[dataIndex]?.id
  }

  function leaveItem({ dataType }: ECElementEvent) {
    if (dataType === 'node') delayedClear.start()
  }

  const tooltipPosition: TooltipPositioner = (pointer, { dataIndex }, _element, _rect, { contentSize }) => {
    const shown = chart.value
    const pixel = shown && readNodePixel(shown, dataIndex)
    if (!pixel) return pointer
    const [width, height] = contentSize
    return tooltipUnder(pixel, { width, height }, { width: shown.getWidth(), height: shown.getHeight() })
  }

  function keepTooltipWithNode() {
    const dataIndex = nodes.findIndex(({ id }) => id === hoveredNodeId.value)
    if (dataIndex >= 0) chart.value?.dispatchAction({ type: 'showTip', seriesIndex: 0, dataIndex })
  }

  function handleGraphWheel({ currentTarget, deltaY, deltaMode, clientX, clientY }: WheelEvent) {
    if (!(currentTarget instanceof Element) || deltaY === 0) return
    const { left, top, height } = currentTarget.getBoundingClientRect()
    chart.value?.dispatchAction({
      type: 'graphRoam',
      seriesId: MEMORY_GRAPH_SERIES_ID,
      zoom: wheelZoomScale(deltaY, deltaMode, height),
      originX: clientX - left,
      originY: clientY - top,
    })
  }

  const pressedAt = shallowRef<Point>()
  const isGraphDragging = ref(false)
  const whilePressed = () => (pressedAt.value ? window : undefined)

  function handleGraphPointerDown({ button, clientX, clientY }: PointerEvent) {
    if (button === 0) pressedAt.value = [clientX, clientY]
  }

  useEventListener(whilePressed, 'pointermove', ({ clientX, clientY }: PointerEvent) => {
    const [x, y] = pressedAt.value ?? [clientX, clientY]
    if (Math.hypot(clientX - x, clientY - y) >= DRAG_PIXELS) isGraphDragging.value = true
  })
  useEventListener(whilePressed, ['pointerup', 'pointercancel'], () => {
    pressedAt.value = undefined
    isGraphDragging.value = false
  })

  return {
    hoveredNodeId,
    isGraphDragging,
    enterItem,
    leaveItem,
    clearHover,
    tooltipPosition,
    keepTooltipWithNode,
    handleGraphWheel,
    handleGraphPointerDown,
  }
}
