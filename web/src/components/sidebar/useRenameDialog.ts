/*
 * Adds an editable name to the item dialog.
 */
import { ref } from 'vue'
import { useItemDialog } from './useItemDialog'

/** A dialog in which an item gets another name. */
export function useRenameDialog<Item>(
  rename: (item: Item, name: string) => Promise<unknown>,
  failureText: () => string,
) {
  // The callback reads `name` when the action runs, so declaring it afterwards is fine.
  const { show, ...dialog } = useItemDialog<Item>((item) => rename(item, name.value.trim()), failureText)
  const name = ref('')
  return {
    ...dialog,
    name,
    show(item: Item, current: string) {
      // Filled before the dialog opens.
      name.value = current
      show(item)
    },
  }
}
