import { useEventListener } from '@vueuse/core'
import { computed, shallowRef, type WritableComputedRef } from 'vue'
import { safeLocalGet, safeLocalSet } from './safe-storage'

/** A value that lives in local storage under one key. Each write is stored at once; other windows' writes arrive. */
export function useStoredValue<Value>(
  key: string,
  { read, write }: { read: (text: string | null) => Value; write: (value: Value) => string },
): WritableComputedRef<Value> {
  const value = shallowRef(read(safeLocalGet(key)))
  useEventListener('storage', (event) => {
    const isCleared = event.key === null
    if (event.storageArea === window.localStorage && (isCleared || event.key === key)) {
      // Not the event's text: this window may have stored another one since.
      value.value = read(safeLocalGet(key))
    }
  })
  return computed({
    get: () => value.value,
    set(next) {
      value.value = next
      safeLocalSet(key, write(next))
    },
  })
}
