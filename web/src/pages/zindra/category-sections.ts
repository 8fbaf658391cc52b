import type { AppCategory } from '@tavro/sdk'

/** The categories that get a section on the home page, in the order of the sections. */
export const browsableCategories = (categories: readonly AppCategory[]) =>
  categories
    .filter(({ app_count = 0 }) => app_count > 0)
    .toSorted((a, b) => (a.order ?? 0) - (b.order ?? 0) || a.id.localeCompare(b.id))
