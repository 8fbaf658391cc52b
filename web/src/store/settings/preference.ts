import { safeLocalSet } from '@/utils/safe-storage'
import { useStoredValue } from '@/utils/stored-value'

/** A preference of this device. An invalid value is corrected, in storage too; a missing one is not written. */
export function usePreference<Value extends string | number>(
  key: string,
  correct: (stored: unknown) => Value,
) {
  return useStoredValue<Value>(key, {
    read(text) {
      const value = correct(text)
      if (text !== null && text !== String(value)) safeLocalSet(key, String(value))
      return value
    },
    write: String,
  })
}
