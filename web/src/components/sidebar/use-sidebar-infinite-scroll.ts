import { useEventListener, useIntersectionObserver, useResizeObserver } from '@vueuse/core'
import { computed, type MaybeRefOrGetter, shallowRef, toValue, watch } from 'vue'

/** How far below the visible part the end of a list already asks for more. */
export const prefetchDistance = 200

interface ScrollState {
  hasMore: boolean
  contentHeight: number
  viewportHeight: number
}

/** Whether to mount the sentinel. While everything fits it would be visible at once, and its rows would jump. */
export const shouldShowLoadMoreSentinel = ({ hasMore, contentHeight, viewportHeight }: ScrollState) =>
  hasMore && viewportHeight > 0 && contentHeight > viewportHeight

/** Whether the list has room for another page. One that is not on screen has no height, and asks for nothing. */
export const shouldPrefetchToFillViewport = ({
  hasMore,
  loading,
  contentHeight,
  viewportHeight,
}: ScrollState & { loading: boolean }) =>
  hasMore && !loading && viewportHeight > 0 && contentHeight <= viewportHeight

interface LoadProgress {
  wasLoadingMore: boolean
  isLoadingMore: boolean
  previousCursor?: string | null
  currentCursor?: string | null
  previousContentHeight: number
  currentContentHeight: number
  previousItemCount?: number
  currentItemCount?: number
}

/** False for a load that ended and brought nothing: asking again at once would go on for ever. */
export function didLoadMoreMakeProgress(change: LoadProgress): boolean {
  if (!change.wasLoadingMore || change.isLoadingMore) return true
  const { previousItemCount, currentItemCount } = change
  return (
    change.previousCursor !== change.currentCursor ||
    change.previousContentHeight !== change.currentContentHeight ||
    (previousItemCount !== undefined &&
      currentItemCount !== undefined &&
      previousItemCount !== currentItemCount)
  )
}

export interface SidebarInfiniteScrollOptions {
  scrollEl: MaybeRefOrGetter<HTMLElement | null | undefined>
  hasMore: MaybeRefOrGetter<boolean>
  /** The first or the next page is being loaded. */
  loading: MaybeRefOrGetter<boolean>
  loadMore: () => unknown
  /** Changes with every page that was loaded. */
  progressCursor?: MaybeRefOrGetter<string | null | undefined>
  itemCount?: MaybeRefOrGetter<number | undefined>
  /** Loads pages by itself until the list fills its room. */
  enableViewportPrefetch?: boolean
}

/** Loads the next page of a list when its end comes near, or while there is room left below it. */
export function useSidebarInfiniteScroll({
  scrollEl,
  hasMore,
  loading,
  loadMore,
  progressCursor,
  itemCount,
  enableViewportPrefetch = true,
}: SidebarInfiniteScrollOptions) {
  const loadMoreSentinel = shallowRef<HTMLElement | null>(null)
  const contentHeight = shallowRef(0)
  const viewportHeight = shallowRef(0)

  const scrollState = (): ScrollState => ({
    hasMore: toValue(hasMore),
    contentHeight: contentHeight.value,
    viewportHeight: viewportHeight.value,
  })
  const showSentinel = computed(() => shouldShowLoadMoreSentinel(scrollState()))

  function measureScroll() {
    const element = toValue(scrollEl)
    contentHeight.value = element?.scrollHeight ?? 0
    viewportHeight.value = element?.clientHeight ?? 0
  }

  function isNearEnd(): boolean {
    const element = toValue(scrollEl)
    if (!element || element.clientHeight <= 0) return false
    if (!loadMoreSentinel.value) return element.scrollHeight <= element.clientHeight
    const view = element.getBoundingClientRect()
    const end = loadMoreSentinel.value.getBoundingClientRect()
    return end.top <= view.bottom + prefetchDistance && end.bottom >= view.top
  }

  let wasLoading = false
  /** The last load brought something. After a failure only a new approach to the end asks again. */
  let mayContinue = false
  /** The list before the load, since the placeholders that show meanwhile are no progress. */
  let before = { cursor: toValue(progressCursor), height: 0, items: toValue(itemCount) }

  function followList() {
    measureScroll()
    const isLoading = toValue(loading)
    const now = { cursor: toValue(progressCursor), height: contentHeight.value, items: toValue(itemCount) }
    const madeProgress = didLoadMoreMakeProgress({
      wasLoadingMore: wasLoading,
      isLoadingMore: isLoading,
      previousCursor: before.cursor,
      currentCursor: now.cursor,
      previousContentHeight: before.height,
      currentContentHeight: now.height,
      previousItemCount: before.items,
      currentItemCount: now.items,
    })
    const hasSettled = wasLoading && !isLoading
    wasLoading = isLoading
    if (isLoading || hasSettled) mayContinue = hasSettled && madeProgress
    if (isLoading) return
    before = now
    if (!enableViewportPrefetch || !madeProgress) return
    // A page of few rows leaves the marker where it was, and its observer reports only what changes.
    const endIsStillNear = hasSettled && toValue(hasMore) && isNearEnd()
    if (endIsStillNear || shouldPrefetchToFillViewport({ ...scrollState(), loading: isLoading })) loadMore()
  }

  watch(
    () => [
      toValue(scrollEl),
      toValue(hasMore),
      toValue(loading),
      toValue(progressCursor),
      toValue(itemCount),
    ],
    followList,
    { flush: 'post' },
  )
  useResizeObserver(
    computed(() => toValue(scrollEl)),
    followList,
  )
  // The observer doesn't notice a reader who leaves the end and is back before the next frame.
  useEventListener(
    () => toValue(scrollEl),
    'scroll',
    () => {
      if (mayContinue && toValue(hasMore) && isNearEnd()) loadMore()
    },
    { passive: true },
  )
  useIntersectionObserver(
    loadMoreSentinel,
    (changes) => {
      if (changes.at(-1)?.isIntersecting) loadMore()
    },
    {
      root: computed(() => toValue(scrollEl)),
      rootMargin: `0px 0px ${prefetchDistance}px 0px`,
      threshold: 0,
    },
  )

  return {
    loadMoreSentinel,
    showSentinel,
    resetScrollTop: () => void toValue(scrollEl)?.scrollTo({ top: 0 }),
    measureScroll,
    isNearEnd,
  }
}
