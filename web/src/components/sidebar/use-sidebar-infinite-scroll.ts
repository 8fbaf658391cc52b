import { useInfiniteScroll, useResizeObserver } from '@vueuse/core'
import { type MaybeRefOrGetter, shallowRef, toValue, watch } from 'vue'

/** How far above its end a list already asks for more. */
const PREFETCH_PX = 200

export interface SidebarInfiniteScrollOptions {
  scrollEl: MaybeRefOrGetter<HTMLElement | null | undefined>
  hasMore: MaybeRefOrGetter<boolean>
  /** The first or the next page is being loaded. */
  loading: MaybeRefOrGetter<boolean>
  loadMore: () => Promise<unknown>
  /** Changes with every page that was loaded. */
  progressCursor: MaybeRefOrGetter<string | null | undefined>
  itemCount: MaybeRefOrGetter<number>
}

/** Loads the next page of a list when its end comes near, or while there is room left below it. */
export function useSidebarInfiniteScroll({
  scrollEl,
  hasMore,
  loading,
  loadMore,
  progressCursor,
  itemCount,
}: SidebarInfiniteScrollOptions) {
  /** The last load brought nothing. Asking again at once would go on for ever. */
  const isStuck = shallowRef(false)

  async function loadPage() {
    const cursor = toValue(progressCursor)
    await loadMore()
    isStuck.value = toValue(progressCursor) === cursor
  }

  const { reset: lookAgain } = useInfiniteScroll(scrollEl, loadPage, {
    distance: PREFETCH_PX,
    canLoadMore: () => toValue(hasMore) && !toValue(loading) && !isStuck.value,
    onScroll() {
      const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = toValue(scrollEl) ?? {}
      // A reader who comes back to the end wants another try.
      if (scrollHeight - scrollTop - clientHeight > PREFETCH_PX) isStuck.value = false
    },
  })

  function tryAgain() {
    isStuck.value = false
    lookAgain()
  }
  watch([() => toValue(progressCursor), () => toValue(itemCount)], tryAgain)
  useResizeObserver(() => toValue(scrollEl), tryAgain)
}
