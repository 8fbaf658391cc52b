import type { EntryKey, QueryCache } from '@pinia/colada'

/**
 * Reloads everything under these keys. Never fails: a failed read is shown by its own query, and must not make the
 * change that came before it look failed.
 */
export async function refreshQueries(cache: QueryCache, ...keys: EntryKey[]): Promise<void> {
  await Promise.allSettled(keys.map((key) => cache.invalidateQueries({ key })))
}

/**
 * The same after a change whose page may be closed by now. What no page shows can't be read again, and the page would
 * first show it as it was before the change when it opens the next time. So it is dropped.
 */
export function refreshOrDropQueries(cache: QueryCache, ...keys: EntryKey[]): Promise<void> {
  for (const key of keys) for (const entry of cache.getEntries({ key, active: false })) cache.remove(entry)
  return refreshQueries(cache, ...keys)
}
