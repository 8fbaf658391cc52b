import { useResizeObserver } from '@vueuse/core'
import { onMounted, type Ref, shallowRef, watch } from 'vue'
import { getElementScale } from '@/workbench/drag'

export interface SlotRect {
  left: number
  top: number
  width: number
  height: number
}

/** Half pixels: finer differences would only make panes jitter. */
const toHalves = (length: number) => Math.round(length * 2) / 2

/**
 * The rectangle of each group in the layout, measured inside the stage that lies over them. `shape` changes whenever
 * groups come, go or change places.
 */
export function useSlotRects(stage: Readonly<Ref<HTMLElement | null>>, shape: () => unknown) {
  const slotRects = shallowRef<ReadonlyMap<string, SlotRect>>(new Map())
  const observed = shallowRef<HTMLElement[]>([])

  function queryGroupSlots(): HTMLElement[] {
    const root = stage.value?.parentElement
    const slots = root?.querySelectorAll<HTMLElement>(
      '[data-workbench-slot-group-id]:not([data-workbench-empty-slot])',
    )
    return [...(slots ?? [])]
  }

  function syncSlotRects() {
    if (!stage.value) return
    const frame = stage.value.getBoundingClientRect()
    if (frame.width <= 0 && frame.height <= 0) return // hidden: the last measures hold
    const scale = getElementScale(stage.value, frame)
    slotRects.value = new Map(
      queryGroupSlots().map((slot) => {
        const rect = slot.getBoundingClientRect()
        return [
          slot.dataset.workbenchSlotGroupId ?? '',
          {
            left: toHalves((rect.left - frame.left) / scale.x),
            top: toHalves((rect.top - frame.top) / scale.y),
            width: toHalves(rect.width / scale.x),
            height: toHalves(rect.height / scale.y),
          },
        ]
      }),
    )
  }

  function observeSlots() {
    observed.value = stage.value ? [stage.value, ...queryGroupSlots()] : []
    syncSlotRects()
  }

  useResizeObserver(observed, syncSlotRects)
  onMounted(observeSlots)
  watch(shape, observeSlots, { flush: 'post' })
  return slotRects
}
