import { refAutoReset, useEventListener } from '@vueuse/core'
import { injectSelectRootContext, type AcceptableValue } from 'reka-ui'
import {
  computed,
  defineComponent,
  h,
  inject,
  nextTick,
  ref,
  useTemplateRef,
  watch,
  type PropType,
  type VNode,
} from 'vue'
import { RowWindow, windowedRows } from '../../lib/row-window'
import { rowText } from '../../lib/slot-rows'
import { SELECT_LIST } from './list-context'
import { nextMatch } from './next-match'

/**
 * The toolkit knows only the rows that are drawn. So this component does what needs all of them: finding the chosen
 * row, and the one whose first letters are typed.
 */
const LongSelectRows = defineComponent({
  name: 'LongSelectRows',
  props: { rows: { type: Array as PropType<readonly VNode[]>, required: true } },
  setup(props) {
    const select = injectSelectRootContext()
    const { scroller } = inject(SELECT_LIST)!
    const rowWindow = useTemplateRef<{ rowAt: (index: number) => HTMLElement | null }>('window')

    // A node keeps a property's name as the template writes it.
    const texts = computed(() =>
      props.rows.map((row) => String(row.props?.['text-value'] ?? rowText(row)).trim()),
    )
    const chosen = computed(() => {
      const values = [select.modelValue.value].flat()
      return props.rows.flatMap((row, index) =>
        values.some((value) => isSame(value, row.props?.value, select.by)) ? [index] : [],
      )
    })
    /** The row with the longest text. It is always drawn, so that the list keeps its width while scrolling. */
    const widest = computed(() => {
      const lengths = texts.value.map((text) => text.length)
      return lengths.indexOf(Math.max(...lengths))
    })

    const focused = ref(-1)
    useEventListener(scroller, 'focusin', ({ target }) => {
      focused.value = Number((target as HTMLElement).dataset.index ?? -1)
    })
    const kept = computed(() =>
      select.open.value
        ? [...chosen.value, widest.value, focused.value - 1, focused.value, focused.value + 1]
        : chosen.value,
    )

    async function goTo(index: number) {
      focused.value = index
      await nextTick()
      rowWindow.value?.rowAt(index)?.focus()
    }

    const typed = refAutoReset('', 1000)
    watch(select.open, () => (typed.value = ''))
    function search(event: KeyboardEvent) {
      const isText = event.key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey
      // Space chooses the row, or opens the list, unless it stands between two words.
      if (!isText || event.isComposing || (event.key === ' ' && !typed.value)) return
      event.preventDefault()
      event.stopImmediatePropagation()

      typed.value += event.key
      const isOpen = select.open.value
      const index = nextMatch(texts.value, typed.value, isOpen ? focused.value : (chosen.value[0] ?? -1))
      if (index === undefined) return
      if (isOpen) void goTo(index)
      else if (!select.multiple.value) select.onValueChange(props.rows[index]!.props?.value)
    }
    // The panel around the rows has the focus while no row is marked.
    const keyTarget = () =>
      select.open.value ? scroller()?.closest<HTMLElement>('[role="listbox"]') : select.triggerElement.value
    useEventListener(keyTarget, 'keydown', search, { capture: true })

    return () => h(RowWindow, { ref: 'window', rows: props.rows, kept: kept.value, scroller })
  },
})

type Comparison = string | ((a: AcceptableValue, b: AcceptableValue) => boolean) | undefined

function isSame(a: unknown, b: unknown, by: Comparison): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  if (typeof by === 'function') return by(a as AcceptableValue, b as AcceptableValue)
  if (by) return (a as Record<string, unknown>)[by] === (b as Record<string, unknown>)[by]
  return JSON.stringify(a) === JSON.stringify(b)
}

/** The rows of a select's list or group. */
export const SelectRows = windowedRows(LongSelectRows)
