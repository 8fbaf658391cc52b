/*
 * Turns a search provider into an option, labelled by its id when the name is missing or empty.
 */
import type { SearchProvider } from '@tavro/sdk'

export const providerOption = ({ id, name, provider }: SearchProvider) => ({
  value: id ?? '',
  label: name || id || '',
  description: provider ?? '',
})
