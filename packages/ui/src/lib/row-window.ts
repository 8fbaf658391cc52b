import { useVirtualizer } from '@tanstack/vue-virtual'
import {
  cloneVNode,
  computed,
  defineComponent,
  h,
  nextTick,
  onMounted,
  shallowRef,
  watch,
  type Component,
  type FunctionalComponent,
  type PropType,
  type VNode,
} from 'vue'
import { slotRows } from './slot-rows'

/** Fewer rows than these are cheaper drawn once than through a window. */
const LONG_LIST = 50

/** The height of a menu row, until the real ones are measured. */
const ROW_HEIGHT = 34

interface DrawnRowProps {
  row: VNode
  index: number
  count: number
  measure: (row: VNode) => void
}

// A component, so that rows which stay in the window aren't drawn again while it moves.
const DrawnRow: FunctionalComponent<DrawnRowProps> = ({ row, index, count, measure }) =>
  cloneVNode(row, {
    'data-index': index,
    'aria-posinset': index + 1,
    'aria-setsize': count,
    onVnodeMounted: measure,
  })
DrawnRow.props = ['row', 'index', 'count', 'measure']

/**
 * Draws the rows of a long list only where it shows. Toolkits move the focus from one row in the document to the
 * next, so the ends of the list are always drawn, and so are the rows in `kept`.
 */
export const RowWindow = defineComponent({
  name: 'RowWindow',
  props: {
    rows: { type: Array as PropType<readonly VNode[]>, required: true },
    kept: { type: Array as PropType<readonly number[]>, default: () => [] },
    scroller: { type: Function as PropType<() => HTMLElement | null | undefined>, required: true },
  },
  setup(props, { expose }) {
    const place = shallowRef({ gap: 0, top: 0 })
    const virtualizer = useVirtualizer(
      computed(() => ({
        count: props.rows.length,
        getScrollElement: () => props.scroller() ?? null,
        estimateSize: () => ROW_HEIGHT,
        gap: place.value.gap,
        scrollMargin: place.value.top,
        overscan: 8,
      })),
    )
    let list: HTMLElement | null | undefined

    function measurePlace() {
      const scroller = props.scroller()
      if (!scroller || !list) return
      // The browser would correct the scroll position as well, and both corrections together overshoot.
      scroller.style.overflowAnchor = 'none'
      // A list that is just opening may be drawn smaller than it is.
      const box = scroller.getBoundingClientRect()
      const scale = box.width / scroller.offsetWidth || 1
      const top = (list.getBoundingClientRect().top - box.top) / scale + scroller.scrollTop
      const gap = Number.parseFloat(getComputedStyle(list).rowGap) || 0
      if (Math.abs(top - place.value.top) > 1 || gap !== place.value.gap) place.value = { gap, top }
    }
    onMounted(measurePlace)
    watch(
      () => props.rows,
      () => nextTick(measurePlace),
    )

    function measureRow({ el }: VNode) {
      if (!(el instanceof HTMLElement)) return
      list = el.parentElement
      virtualizer.value.measureElement(el)
    }

    expose({
      rowAt: (index: number) =>
        [...(list?.children ?? [])].find((row) => row.getAttribute('data-index') === String(index)),
    })

    return () => {
      const { rows, kept } = props
      const count = rows.length
      const shown = virtualizer.value.getVirtualItems().map(({ index }) => index)
      const drawn = [...new Set([0, ...kept, ...shown, count - 1])]
        .filter((index) => index >= 0 && index < count)
        .sort((a, b) => a - b)
      const positions = virtualizer.value.measurementsCache

      return drawn.flatMap((index, nth) => {
        const row = h(DrawnRow, {
          key: rows[index]!.key ?? `row ${index}`,
          row: rows[index]!,
          index,
          count,
          measure: measureRow,
        })
        const before = drawn[nth - 1] ?? index
        if (index - before < 2) return [row]
        const height = (positions[index]?.start ?? 0) - (positions[before]?.end ?? 0) - 2 * place.value.gap
        return [
          h('div', { key: `before ${index}`, role: 'none', style: { height: `${height}px`, flexShrink: 0 } }),
          row,
        ]
      })
    }
  },
})

/** A component that renders the rows in its slot as they stand, and hands those of a long list to `Long`. */
export function windowedRows(Long: Component<{ rows: readonly VNode[] }>) {
  const Rows: FunctionalComponent = (_, { slots }) => {
    const content = slots.default?.()
    const rows = slotRows(content)
    return rows.length > LONG_LIST ? h(Long, { rows }) : content
  }
  return Rows
}
