import { computed, type Ref, shallowRef, watch } from 'vue'

const ROW = '[data-slot="sidebar-session-row"]'

/** The Tab key passes a list of session rows in one step; inside it the arrow keys, Home and End move. */
export function useRowFocus(ids: Readonly<Ref<readonly string[]>>, activeId: () => string | null) {
  const focusedId = shallowRef<string | null>(null)
  watch(activeId, () => (focusedId.value = null))
  /** The row that Tab leads to. */
  const tabStopId = computed(
    () => [focusedId.value, activeId()].find((id) => id && ids.value.includes(id)) ?? ids.value[0],
  )

  const rowsOf = (event: Event) => [...(event.currentTarget as Element).querySelectorAll<HTMLElement>(ROW)]
  const indexOfTarget = (event: Event, rows: HTMLElement[]) =>
    // The focus may also be on the button of a row's actions, beside the row.
    rows.findIndex((row) => row.parentElement!.contains(event.target as Node))

  function noteFocus(event: FocusEvent) {
    focusedId.value = ids.value[indexOfTarget(event, rowsOf(event))] ?? null
  }

  function moveFocus(event: KeyboardEvent) {
    if (event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return
    const rows = rowsOf(event)
    const index = indexOfTarget(event, rows)
    const targets: Record<string, number> = {
      ArrowUp: index - 1,
      ArrowDown: index + 1,
      Home: 0,
      End: rows.length - 1,
    }
    const target = targets[event.key]
    if (index < 0 || target === undefined) return
    event.preventDefault()
    rows[target]?.focus()
  }

  return { tabStopId, noteFocus, moveFocus }
}
