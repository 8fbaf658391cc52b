import { computed, ref, watch, watchEffect } from 'vue'
import { asText } from '@/utils/records'
import { useAddressQuery } from './useAddressQuery'

/**
 * A list, and in its place the detail of one of its items. With a query key, which no other settings page may use, the
 * open item is part of the address; without one, only the page knows of it.
 */
export function useViewSwap(key?: string) {
  const address = key ? useAddressQuery() : undefined
  const queryValue = computed(() => {
    const value = key && address?.comingQuery()[key]
    return asText(value)
  })
  const view = ref<'list' | 'detail'>(queryValue.value ? 'detail' : 'list')
  const direction = ref<'forward' | 'back'>('forward')

  function show(next: 'list' | 'detail') {
    direction.value = next === 'detail' ? 'forward' : 'back'
    view.value = next
  }
  // Follows back and forward, links, and the page's own entry in the sidebar.
  watch(
    () => (queryValue.value ? 'detail' : 'list'),
    (next) => {
      if (key && next !== view.value) show(next)
    },
  )

  return {
    view,
    direction,
    queryValue,
    openDetail(value?: string) {
      if (key && !value) return
      show('detail')
      if (key) address?.write(key, value)
    },
    backToList() {
      show('list')
      if (key) address?.write(key, undefined)
    },
  }
}

export type RoutedViewSwapOptions<Item> = {
  key: string
  items: () => readonly Item[]
  selected: () => Item | null | undefined
  /** The selected item stays open, also when the list has another one in its place. */
  keepsSelected?: () => boolean | undefined
  /** May be called again with the same item. */
  select: (item: Item | undefined) => void
  /** The item's value in the address; empty for one that can't stand there. */
  getRouteValue: (item: Item) => string
  /** Whether the source that could hold this value is loading. */
  isLoading: (routeValue: string) => boolean
  isReady: (routeValue: string) => boolean
}

/** The swap of a page whose details are items of a fetched list: finds the item that the address names. */
export function useRoutedViewSwap<Item>(options: RoutedViewSwapOptions<Item>) {
  const { key, items, selected, keepsSelected, select, getRouteValue, isLoading, isReady } = options
  const swap = useViewSwap(key)
  const { view, queryValue } = swap
  const isSourceSettled = (value: string) => !isLoading(value) && isReady(value)

  function backToList() {
    select(undefined)
    swap.backToList()
  }

  watchEffect(() => {
    const value = queryValue.value
    if (!value) {
      if (view.value === 'list' && selected() != null) select(undefined)
      return
    }
    const kept = keepsSelected?.() && selected()
    const item = [...(kept ? [kept] : []), ...items()].find((each) => getRouteValue(each) === value)
    if (item !== undefined) select(item)
    else if (isSourceSettled(value)) backToList()
  })

  return {
    ...swap,
    openDetail(item: Item) {
      const value = getRouteValue(item)
      if (!value) return
      select(item)
      swap.openDetail(value)
    },
    backToList,
  }
}
