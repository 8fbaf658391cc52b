import { type DefineQueryOptions, useQuery, useQueryCache } from '@pinia/colada'
import { toValue } from 'vue'

/**
 * `useQuery` for a key that several components read, each with an `enabled` of its own. The cache asks only the latest
 * of them whether an invalidated entry is to be read again, so a closed dialog would leave the page behind it stale.
 */
export function useSharedQuery<Answer>(options: () => DefineQueryOptions<Answer>) {
  const queryCache = useQueryCache()
  const query = useQuery(options)
  queryCache.$onAction(({ name, args, after }) => {
    if (name !== 'invalidate') return
    const [entry] = args
    const { key, enabled = true } = options()
    const isPassedOver = entry === queryCache.get(key) && !toValue(entry.options?.enabled)
    if (enabled && isPassedOver) after(() => query.refetch())
  })
  return query
}
