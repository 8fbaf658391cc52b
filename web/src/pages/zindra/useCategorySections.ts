import { type AppCategory, type CatalogApp, getZindraApps } from '@tavro/sdk'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useAppCategoriesQuery } from '@/composables/api/useApps'
import { toastApiError } from '@/lib/api-error-toast'
import { createGeneration } from '@/utils/generation'
import { browsableCategories } from './category-sections'

const SECTION_SIZE = 8

type Section = { category: AppCategory; apps: CatalogApp[]; hasMore: boolean }

async function fetchSection(category: AppCategory): Promise<Section> {
  const query = { category: category.id, page: 1, limit: SECTION_SIZE, sort: 'relevance' }
  const { data } = await getZindraApps({ query, throwOnError: true })
  return { category, apps: data.data ?? [], hasMore: (data.total ?? 0) > SECTION_SIZE }
}

/** The first apps of every category, for the marketplace's home page. */
export function useCategorySections() {
  const { t } = useI18n()
  const categories = useAppCategoriesQuery()
  const sections = shallowRef<Section[]>([])
  const isLoadingSections = ref(false)
  const sectionsError = shallowRef<unknown>()
  const loads = createGeneration()
  const report = (failure: unknown) => toastApiError(failure, t('zindra.loadError'))

  async function loadSections() {
    const isCurrent = loads.supersede()
    isLoadingSections.value = true
    sectionsError.value = undefined
    try {
      const answers = await Promise.all(browsableCategories(categories.data.value ?? []).map(fetchSection))
      if (!isCurrent()) return
      sections.value = answers.filter(({ apps }) => apps.length > 0)
    } catch (failure) {
      if (!isCurrent()) return
      sections.value = []
      sectionsError.value = failure
      report(failure)
    }
    isLoadingSections.value = false
  }

  watch(categories.data, loadSections, { immediate: true })
  watch(categories.error, (failure) => {
    if (failure) report(failure)
  })
  onScopeDispose(loads.advance)

  return {
    sections,
    loading: computed(() => isLoadingSections.value || categories.isLoading.value),
    error: computed(() => sectionsError.value ?? categories.error.value),
    // A new answer for the categories loads the sections again.
    retry: () => (categories.error.value ? categories.refetch() : loadSections()),
  }
}
