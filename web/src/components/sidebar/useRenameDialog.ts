import { ref, watch } from 'vue'
import { keptByWindow } from '@/utils/kept-by-window'
import { useItemDialog } from './useItemDialog'

interface HalfTyped {
  from: string
  to: string
}

/** A dialog in which an item gets another name. What was typed is there again if the page ends before it is confirmed. */
export function useRenameDialog<Item extends { id?: string }>(
  rename: (item: Item, name: string) => Promise<unknown>,
  failureText: (item: Item) => string,
) {
  const { show, ...dialog } = useItemDialog<Item>((item) => rename(item, name.value.trim()), failureText)
  const name = ref('')
  let formerName = ''
  const halfTyped = () => keptByWindow<HalfTyped>(`half-typed-name:${dialog.item.value?.id ?? ''}`)

  watch(name, (typed) => {
    if (dialog.open.value)
      halfTyped().keep(typed === formerName ? undefined : { from: formerName, to: typed })
  })
  watch(dialog.open, (isOpen) => !isOpen && halfTyped().keep(undefined))

  return {
    ...dialog,
    name,
    async show(item: Item, current: string) {
      show(item)
      formerName = name.value = current
      const left = await halfTyped().read()
      if (left?.from === current && dialog.item.value === item && name.value === current) name.value = left.to
    },
  }
}
