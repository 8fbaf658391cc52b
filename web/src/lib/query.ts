import { type UseQueryEntry, useQuery as useCachedQuery, useQueryCache } from '@pinia/colada'
import { getCurrentInstance, getCurrentScope, isRef, onScopeDispose, onUnmounted, toValue } from 'vue'

type EntryOptions = NonNullable<UseQueryEntry['options']>

/** The options with which each entry was created: it keeps them besides those of its latest reader. */
const firstOptions = new WeakMap<UseQueryEntry, EntryOptions | null>()

/**
 * The query cache's `useQuery`, made safe in two ways:
 *
 * - An entry keeps only its latest reader's options, so a closed dialog's `enabled: false` would leave the page behind
 *   it stale after an invalidation.
 * - An entry outlives its readers, and through the functions in their options it would keep their whole pages in memory.
 */
export const useQuery: typeof useCachedQuery = (options) => {
  const queryCache = useQueryCache()
  const component = getCurrentInstance()
  const reader = component ?? getCurrentScope()
  const ownQueries = new WeakSet<object>()

  function ownOptions() {
    const own = toValue(options)
    ownQueries.add(own.query)
    return own
  }

  /**
   * Gives the entry this reader's options when the latest ones are disabled. The cache looks at them next, to decide
   * whether to read it again.
   */
  function standIn(entry: UseQueryEntry) {
    if (toValue(entry.options?.enabled)) return
    const own = ownOptions()
    if (toValue(own.enabled ?? true) && entry === queryCache.get(toValue(own.key))) queryCache.ensure(own)
  }

  function leaveEntries() {
    for (const entry of queryCache.getEntries()) {
      // Leave here as well: the cache misses the former entry of a reader whose key changed as it left.
      if (reader && entry.deps.has(reader)) queryCache.untrack(entry, reader)
      for (const held of [entry.options, firstOptions.get(entry)]) {
        if (held && ownQueries.has(held.query)) keepOnlyValues(held)
      }
    }
  }

  queryCache.$onAction(({ name, args }) => {
    if (name === 'extend') firstOptions.set(args[0], args[0].options)
    if (name === 'invalidate') standIn(args[0])
  })
  if (component) onUnmounted(leaveEntries)
  else onScopeDispose(leaveEntries, true)
  // The cache takes refs and getters from a function's result too, though its types don't say so.
  return useCachedQuery(ownOptions as typeof options)
}

/**
 * Removes functions and refs from an entry's options. It still knows how long it stays fresh and kept, but is read
 * again only through another reader.
 */
function keepOnlyValues(options: EntryOptions) {
  for (const [name, value] of Object.entries(options)) {
    if (typeof value === 'function' || isRef(value)) Reflect.deleteProperty(options, name)
  }
  options.enabled = false
}
