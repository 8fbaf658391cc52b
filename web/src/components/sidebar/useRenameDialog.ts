import { ref, watch } from 'vue'
import { asRecord, isText } from '@/utils/records'
import { keepValue, readKeptValue } from '@/utils/kept-values'
import { useItemDialog } from './useItemDialog'

const HALF_TYPED = 'half-typed-name:'

/** A dialog in which an item gets another name. What was typed is there again if the page ends before it is confirmed. */
export function useRenameDialog<Item extends { id?: string }>(
  rename: (item: Item, name: string) => Promise<unknown>,
  failureText: () => string,
) {
  const { show, ...dialog } = useItemDialog<Item>((item) => rename(item, name.value.trim()), failureText)
  const name = ref('')
  let formerName = ''
  const key = () => HALF_TYPED + (dialog.item.value?.id ?? '')

  watch(name, (typed) => {
    if (dialog.open.value)
      keepValue(key(), typed === formerName ? undefined : { from: formerName, to: typed })
  })
  watch(dialog.open, (isOpen) => !isOpen && keepValue(key(), undefined))

  return {
    ...dialog,
    name,
    show(item: Item, current: string) {
      show(item)
      formerName = current
      const { from, to } = asRecord(readKeptValue(key()))
      name.value = from === current && isText(to) ? to : current
    },
  }
}
