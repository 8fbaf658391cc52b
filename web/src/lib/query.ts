import { useQuery as useCachedQuery, useQueryCache } from '@pinia/colada'
import { toValue } from 'vue'

/**
 * The query cache's `useQuery`, made safe for a key that several components read. An entry keeps only its latest
 * reader's options, so a closed dialog's `enabled: false` would leave the page behind it stale after an invalidation.
 */
export const useQuery: typeof useCachedQuery = (options) => {
  const queryCache = useQueryCache()
  queryCache.$onAction(({ name, args }) => {
    if (name !== 'invalidate') return
    const [entry] = args
    if (toValue(entry.options?.enabled)) return
    const own = toValue(options)
    // The cache looks at the entry's options next, to decide whether to read it again.
    if (toValue(own.enabled ?? true) && entry === queryCache.get(toValue(own.key))) queryCache.ensure(own)
  })
  return useCachedQuery(options)
}
