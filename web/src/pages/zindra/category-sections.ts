import type { AppCategory } from '@tavro/sdk'

/** The categories with apps, in the order of the home page's sections. */
export const browsableCategories = (categories: readonly AppCategory[]) =>
  categories
    .filter(({ app_count = 0 }) => app_count > 0)
    .toSorted((a, b) => (a.order ?? 0) - (b.order ?? 0) || a.id.localeCompare(b.id))
