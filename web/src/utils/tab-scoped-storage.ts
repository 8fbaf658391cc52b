/**
 * A value that belongs to one window, so that two windows never steer each other. With a seed, a fresh window
 * starts from what the last active one left.
 */
import { type RemovableRef, useStorage } from '@vueuse/core'
import { watch } from 'vue'
import {
  safeLocalGet,
  safeLocalRemove,
  safeLocalSet,
  safeSessionGet,
  safeSessionRemove,
  safeSessionSet,
} from './safe-storage'

const ownStorage = { getItem: safeSessionGet, setItem: safeSessionSet, removeItem: safeSessionRemove }

export function seedTabScopedRaw(key: string): string | null {
  const own = safeSessionGet(key)
  if (own !== null) return own
  const seed = safeLocalGet(key)
  if (seed !== null) safeSessionSet(key, seed)
  return seed
}

interface SeedOptions {
  seed?: boolean
  /** Makes the seed from the raw text of this window's value. */
  seedFrom?: (own: string | null) => string | null
}

export function useTabScopedStorage<Value>(
  key: string,
  defaults: Value,
  { seed = false, seedFrom = (own) => own }: SeedOptions = {},
): RemovableRef<Value> {
  if (seed) seedTabScopedRaw(key)
  const value = useStorage<Value>(key, defaults, ownStorage, { listenToStorageChanges: false })
  if (seed) {
    watch(
      value,
      // The raw text, never decoded: it reads back identically whatever its type.
      () => {
        const next = seedFrom(safeSessionGet(key))
        if (next === null) safeLocalRemove(key)
        else safeLocalSet(key, next)
      },
      { deep: true, flush: 'post' },
    )
  }
  return value
}
