import { useI18n } from 'vue-i18n'
import type { CatalogLookup } from '@/utils/runtime-presentation'

/** Looks up keys that come from the server, which the catalogs may not have. */
export function useCatalogLookup(): CatalogLookup {
  const { tm } = useI18n()
  return (key, fallback) => {
    const text: unknown = tm(key)
    return typeof text === 'string' ? text : fallback
  }
}
