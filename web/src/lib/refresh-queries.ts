import type { EntryKey, QueryCache } from '@pinia/colada'

/** Has everything under these keys read again. A read that fails shows as the error of its own query. */
export function refreshQueries(cache: QueryCache, ...keys: EntryKey[]) {
  void Promise.allSettled(keys.map((key) => cache.invalidateQueries({ key })))
}
