/*
 * Waits for the category list, asks for the first apps of its filled categories side by side, and
 * joins the state of both steps into one loading flag and one error. `retry` repeats the list if
 * that has failed, otherwise the sections.
 */
import { type AppCategory, type CatalogApp, getZindraApps } from '@tavro/sdk'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useAppCategoriesQuery } from '@/composables/api/useApps'
import { createGeneration } from '@/utils/generation'
import { browsableCategories } from './category-sections'

const SECTION_SIZE = 8

type Section = { category: AppCategory; apps: CatalogApp[]; hasMore: boolean }

async function fetchSection(category: AppCategory): Promise<Section> {
  const query = { category: category.id, page: 1, limit: SECTION_SIZE, sort: 'relevance' }
  const { data } = await getZindraApps({ query, throwOnError: true })
  // A total of 8 fits into the section; 9 sets `hasMore`.
  return { category, apps: data.data ?? [], hasMore: (data.total ?? 0) > SECTION_SIZE }
}

/** The first apps of every category, for the marketplace's home page. */
export function useCategorySections() {
  const categories = useAppCategoriesQuery()
  const sections = shallowRef<Section[]>([])
  const isLoadingSections = ref(false)
  const sectionsError = shallowRef<unknown>()
  const loads = createGeneration()

  async function loadSections() {
    const isCurrent = loads.supersede()
    isLoadingSections.value = true
    sectionsError.value = undefined
    try {
      // One failed request rejects the whole batch, so the sections are replaced together or not
      // at all. Before the list has arrived, nothing is requested.
      const answers = await Promise.all(browsableCategories(categories.data.value ?? []).map(fetchSection))
      if (!isCurrent()) return
      // An answer can be empty despite a positive `app_count`; its category is left out.
      sections.value = answers.filter(({ apps }) => apps.length > 0)
    } catch (failure) {
      if (!isCurrent()) return
      // Sections that are on screen already stay there.
      sectionsError.value = failure
    }
    isLoadingSections.value = false
  }

  watch(categories.data, loadSections, { immediate: true })
  onScopeDispose(loads.advance)

  return {
    sections,
    loading: computed(() => isLoadingSections.value || categories.isLoading.value),
    error: computed(() => sectionsError.value ?? categories.error.value),
    // New categories load the sections again.
    retry: () => (categories.error.value ? categories.refetch() : loadSections()),
  }
}
