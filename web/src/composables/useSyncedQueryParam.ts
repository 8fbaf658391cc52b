import { computed, onActivated, ref, watch } from 'vue'
import { useAddressQuery } from './useAddressQuery'

/** A ref that mirrors one query parameter. Writing it replaces the current history entry. */
export function useSyncedQueryParam(key: string, defaultValue: string) {
  const address = useAddressQuery()
  const current = ref(address.read(key) || defaultValue)

  function follow() {
    // The screen's own change may not have reached the address yet.
    if (address.isShown() && !address.isWriting(key)) current.value = address.read(key) || current.value
  }
  watch(() => address.read(key), follow)
  onActivated(follow)

  return computed({
    get: () => current.value,
    set(value) {
      current.value = value
      address.write(key, value)
    },
  })
}
