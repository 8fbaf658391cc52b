import { clamp } from '@vueuse/core'
import { onScopeDispose, shallowRef } from 'vue'
import { isPlainPress, startPointerSession } from '@/workbench/drag'

const DRAG_THRESHOLD_PX = 5

export interface RowDrag<Item> {
  item: Item
  /** The list as it was at the press, with the item where it would land. Later changes do not reach it. */
  items: readonly Item[]
  /** Where the floating copy is drawn, in the viewport. It moves only up and down. */
  box: { left: number; top: number; width: number; height: number }
}

/** Lets the user drag the rows of a list, which are of one height, into another order. */
export function useRowReorder<Item>(
  items: () => readonly Item[],
  save: (items: readonly Item[], moved: Item) => void,
) {
  const drag = shallowRef<RowDrag<Item> | null>(null)
  let cancel: (() => void) | undefined

  /** Handles the pointerdown of the item's row, a direct child of the list. */
  function startDrag(event: PointerEvent, item: Item) {
    const row = event.currentTarget as HTMLElement
    const list = row.parentElement
    const frozen = items()
    const from = frozen.indexOf(item)
    if (!isPlainPress(event) || !list || from < 0) return
    const { left, top, width, height } = row.getBoundingClientRect()
    const grabOffsetY = event.clientY - top
    const others = frozen.toSpliced(from, 1)
    let index = from

    cancel = startPointerSession({
      event,
      thresholdPx: DRAG_THRESHOLD_PX,
      suppressClickAfterDrag: true,
      onMove({ clientY }) {
        const listTop = list.getBoundingClientRect().top
        const offset = clamp(clientY - grabOffsetY - listTop, 0, others.length * height)
        index = Math.round(offset / height)
        const box = { left, top: listTop + offset, width, height }
        drag.value = { item, items: others.toSpliced(index, 0, item), box }
        // Scrolls a list that is longer than its menu along with the drag.
        list.children[index]?.scrollIntoView({ block: 'nearest' })
      },
      onUp() {
        if (drag.value && index !== from) save(drag.value.items, item)
      },
      onEnd() {
        drag.value = null
      },
    })
  }

  const cancelDrag = () => cancel?.()
  onScopeDispose(cancelDrag)
  return { drag, startDrag, cancelDrag }
}
