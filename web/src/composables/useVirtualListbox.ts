import { useVirtualizer } from '@tanstack/vue-virtual'
import { computed, type Ref } from 'vue'
import { measureVirtualRow } from '@/utils/measure-virtual-row'
import { type ListboxRow, useListboxKeyboard } from './useListboxKeyboard'

/** A long list in a menu: the rows to draw, and the keys that move through all of them. */
export function useVirtualListbox<Row extends ListboxRow>({
  rows,
  viewport,
  onSelect,
}: {
  rows: Readonly<Ref<readonly Row[]>>
  viewport: () => HTMLElement | null
  onSelect: (row: Extract<Row, { type: 'item' }>) => void
}) {
  const virtualizer = useVirtualizer(
    computed(() => {
      // A new function for new rows: the list would keep its old keys while their number stays the same.
      const current = rows.value
      return {
        count: current.length,
        getScrollElement: viewport,
        estimateSize: () => 32,
        gap: 2,
        overscan: 8,
        // The list fades out at its edges.
        scrollPaddingStart: 16,
        scrollPaddingEnd: 16,
        getItemKey: (index: number) => current[index]?.key ?? index,
        measureElement: measureVirtualRow,
      }
    }),
  )
  const { activeIndex, onKeydown, reset } = useListboxKeyboard({
    rows,
    scrollToIndex: (index) => virtualizer.value.scrollToIndex(index),
    onSelect,
  })

  return {
    drawnRows: computed(() =>
      virtualizer.value.getVirtualItems().flatMap(({ index, start }) => {
        const row = rows.value[index]
        return row ? [{ row, index, start }] : []
      }),
    ),
    height: computed(() => virtualizer.value.getTotalSize()),
    itemCount: computed(() => rows.value.filter(({ type }) => type === 'item').length),
    measureRow: (element: unknown) => virtualizer.value.measureElement(element as Element | null),
    activeIndex,
    onKeydown,
    reset,
  }
}
