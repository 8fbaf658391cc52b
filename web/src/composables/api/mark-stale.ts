import type { EntryKey, QueryCache } from '@pinia/colada'

/**
 * Refetches what is shown under the key prefixes. It never fails: a failed refetch is shown by its own query, and must
 * not make the change that came before it look failed.
 */
export async function markStale(queryCache: QueryCache, ...keys: EntryKey[]): Promise<void> {
  await Promise.allSettled(keys.map((key) => queryCache.invalidateQueries({ key })))
}
