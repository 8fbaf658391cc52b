import { nextTick } from 'vue'

/** Focuses the element with this id, or the first field in it, once it is drawn. */
export async function focusLoginField(id: string) {
  await nextTick()
  const element = document.getElementById(id)
  const field = element instanceof HTMLInputElement ? element : element?.querySelector('input')
  field?.focus()
}
