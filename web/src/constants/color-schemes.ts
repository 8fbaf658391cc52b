import { oneOf } from '@/utils/one-of'

/** In the order of every picker. What a scheme looks like stands in the kit's style sheet. */
const ids = ['tavro', 'ocean', 'forest', 'rose', 'amber'] as const
export type ColorSchemeId = (typeof ids)[number]

export const isColorSchemeId = oneOf(ids)

export const colorSchemes = ids.map((id) => ({
  id,
  labelKey: `settings.appearance.colorSchemes.${id}`,
  descriptionKey: `settings.appearance.colorSchemeDescriptions.${id}`,
}))
