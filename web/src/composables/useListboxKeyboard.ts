import { computed, nextTick, type Ref, ref, watch } from 'vue'
import { clamp } from '@vueuse/core'
import { isComposingKey } from '@/utils/composing-key'

/** A row of a list that a search field drives: the header of a group, or something to choose. */
export type ListboxRow<Option = unknown, Group = unknown> =
  | { type: 'header'; key: string; group: Group }
  | {
      type: 'item'
      key: string
      option: Option
      /** Its place among all items shown, from 1. */
      posinset: number
    }
type ItemRow<Row> = Extract<Row, { type: 'item' }>

/** Moves through the items of a list while the focus stays in its search field. */
export function useListboxKeyboard<Row extends ListboxRow>({
  rows,
  scrollToIndex,
  onSelect,
}: {
  rows: Readonly<Ref<readonly Row[]>>
  scrollToIndex: (index: number) => void
  onSelect: (row: ItemRow<Row>, index: number) => void
}) {
  /** -1 when no row is active. */
  const activeIndex = ref(-1)
  const itemIndexes = computed(() => rows.value.flatMap((row, index) => (row.type === 'item' ? [index] : [])))
  const reset = () => void (activeIndex.value = -1)
  watch(rows, reset)

  function activate(index = -1) {
    activeIndex.value = index
    if (index >= 0) void nextTick(() => scrollToIndex(index))
  }

  function step(by: 1 | -1) {
    const items = itemIndexes.value
    const current = items.indexOf(activeIndex.value)
    if (items.length === 0) return
    if (current < 0) activate(items.at(by === 1 ? 0 : -1))
    else activate(items[clamp(current + by, 0, items.length - 1)])
  }

  function onKeydown(event: KeyboardEvent) {
    // During a composition, these keys belong to the input method.
    if (isComposingKey(event)) return
    const items = itemIndexes.value
    switch (event.key) {
      case 'ArrowDown':
      case 'ArrowUp':
        step(event.key === 'ArrowDown' ? 1 : -1)
        break
      case 'Home':
      case 'End':
        if (items.length === 0) return
        activate(items.at(event.key === 'Home' ? 0 : -1))
        break
      case 'Enter': {
        const row = rows.value[activeIndex.value]
        if (row?.type !== 'item') return
        onSelect(row as ItemRow<Row>, activeIndex.value)
        break
      }
      default:
        return
    }
    event.preventDefault()
  }

  return { activeIndex, onKeydown, reset }
}
