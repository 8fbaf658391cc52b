import { createContext, injectListboxRootContext, useId } from 'reka-ui'
import { computed, defineComponent, h, onBeforeUnmount, watch, type PropType, type VNode } from 'vue'
import { RowWindow, windowedRows } from '../../lib/row-window'
import { rowText } from '../../lib/slot-rows'
import { injectCommand, injectCommandGroup } from './command-state'

export const [injectCommandList, provideCommandList] = createContext<{
  scroller: () => HTMLElement | undefined
}>('CommandList')

/** Tells a row that the long list around it registers its text for the search, whether the row is drawn or not. */
export const [injectLongList, provideLongList] = createContext<true>('LongCommandRows')

const LongCommandRows = defineComponent({
  name: 'LongCommandRows',
  props: { rows: { type: Array as PropType<readonly VNode[]>, required: true } },
  setup(props) {
    const command = injectCommand()
    const groupId = injectCommandGroup(null)?.id
    const { scroller } = injectCommandList()
    const { highlightedElement } = injectListboxRootContext()
    provideLongList(true)

    const prefix = useId(undefined, 'command-rows')
    const idOf = (row: VNode, index: number) => `${prefix} ${String(row.key ?? index)}`
    let known: string[] = []
    function forget() {
      for (const id of known) command.removeItem(id, groupId)
    }
    watch(
      () => props.rows,
      (rows) => {
        forget()
        known = rows.map(idOf)
        rows.forEach((row, index) => {
          command.addItem(known[index]!, () => rowText(row) || String(row.props?.value ?? ''), groupId)
        })
      },
      { immediate: true },
    )
    onBeforeUnmount(forget)

    const shown = computed(() =>
      command.search
        ? props.rows.filter((row, index) => command.filtered.items.get(idOf(row, index)) !== 0)
        : props.rows,
    )
    const kept = computed(() => {
      const marked = Number(highlightedElement.value?.dataset.index ?? -2)
      return [marked - 1, marked, marked + 1]
    })

    return () => h(RowWindow, { rows: shown.value, kept: kept.value, scroller })
  },
})

/** The rows of a palette's list or group. */
export const CommandRows = windowedRows(LongCommandRows)
