/*
 * Keeps one page of results in refs and refills them from the server. A change of the value starts
 * again at page 1, while a caller turns pages with `load`; both take the same path.
 */
import { type CatalogApp, getZindraApps } from '@tavro/sdk'
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { createGeneration } from '@/utils/generation'

const pageSize = 50

export type CatalogPage = ReturnType<typeof useCatalogPage>

/** The apps that match a search term or a category, one page at a time. An empty value loads nothing. */
export function useCatalogPage(filter: 'q' | 'category', value: () => string) {
  const page = ref(1)
  const apps = shallowRef<CatalogApp[]>([])
  const total = ref(0)
  const loading = ref(false)
  const error = shallowRef<unknown>()
  const loads = createGeneration()

  async function load(wanted: number) {
    const isCurrent = loads.supersede()
    if (!value()) return
    page.value = wanted
    loading.value = true
    error.value = undefined
    try {
      const query = { [filter]: value(), page: wanted, limit: pageSize, sort: 'relevance' }
      const { data } = await getZindraApps({ query, throwOnError: true })
      // A newer load writes to the same refs, so an outdated one must not touch them, the loading
      // flag included.
      if (!isCurrent()) return
      apps.value = data.data ?? []
      total.value = data.total ?? 0
    } catch (failure) {
      if (!isCurrent()) return
      apps.value = []
      total.value = 0
      error.value = failure
    }
    loading.value = false
  }

  watch(value, () => load(1), { immediate: true })
  onScopeDispose(loads.advance)

  // With 50 apps a page and a total of 120, page 2 has a next one (100 < 120) and page 3 has none
  // (150).
  const hasNext = computed(() => page.value * pageSize < total.value)
  return reactive({ page, apps, loading, error, hasNext, load })
}
