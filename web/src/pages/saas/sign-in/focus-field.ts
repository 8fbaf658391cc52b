import { nextTick } from 'vue'

/** Focuses the element with this id, or the first field in it, once it is drawn. Selected text makes room for a new one. */
export async function focusLoginField(id: string, selectsText = false) {
  await nextTick()
  const element = document.getElementById(id)
  const field = element instanceof HTMLInputElement ? element : element?.querySelector('input')
  field?.focus()
  if (selectsText) field?.select()
}
