import type { EntryKey, QueryCache } from '@pinia/colada'

/**
 * Reloads everything under these keys. Never fails: a failed read is shown by its own query, and must not make the
 * change that came before it look failed.
 */
export async function refreshQueries(cache: QueryCache, ...keys: EntryKey[]): Promise<void> {
  await Promise.allSettled(keys.map((key) => cache.invalidateQueries({ key })))
}
