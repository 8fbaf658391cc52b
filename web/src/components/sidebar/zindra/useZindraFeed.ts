/*
 * Collects the apps page by page and starts over whenever the search text changes. Each search has
 * its own abort controller, and a load that finds its signal aborted leaves the shared state
 * alone.
 */
import { type CatalogApp, getZindraApps } from '@tavro/sdk'
import { type MaybeRefOrGetter, onScopeDispose, ref, shallowRef, toValue, watch } from 'vue'
import { appKey } from '@/utils/app-records'

const PAGE_SIZE = 30

/** The marketplace's apps for a search, as one list that grows by pages. After a failure only `retry` goes on. */
export function useZindraFeed(query: MaybeRefOrGetter<string>) {
  const items = shallowRef<CatalogApp[]>([])
  const loading = ref(false)
  const error = shallowRef<unknown>()
  const hasMore = ref(true)
  const page = ref(0)
  let search = new AbortController()

  async function loadMore() {
    if (loading.value || error.value || !hasMore.value) return
    // Taken before the request, because `restart` replaces the controller while a load may still
    // wait.
    const { signal } = search
    const next = page.value + 1
    loading.value = true
    try {
      const wanted = { q: toValue(query), page: next, limit: PAGE_SIZE, sort: 'relevance' }
      const { data } = await getZindraApps({ query: wanted, signal, throwOnError: true })
      if (signal.aborted) return
      const found = data.data ?? []
      // Pages overlap when the catalog changes between two requests.
      items.value = [...new Map([...items.value, ...found].map((app) => [appKey(app), app])).values()]
      page.value = next
      // With a total of 45 and a limit of 30, page 1 gives 30 < 45 and goes on; page 2 gives 60
      // and ends. An empty page ends the list too.
      hasMore.value = found.length > 0 && next * (data.limit || PAGE_SIZE) < (data.total ?? 0)
    } catch (failure) {
      if (signal.aborted) return
      error.value = failure
    }
    loading.value = false
  }

  function retry() {
    error.value = undefined
    return loadMore()
  }

  function restart() {
    search.abort()
    search = new AbortController()
    items.value = []
    page.value = 0
    // The aborted load returns without resetting this, and `loadMore` would refuse to start.
    loading.value = false
    hasMore.value = true
    void retry()
  }

  watch(() => toValue(query), restart, { immediate: true })
  onScopeDispose(() => search.abort())

  return { items, loading, error, hasMore, page, loadMore, retry }
}
