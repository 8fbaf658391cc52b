import { useStoredValue } from './stored-value'

/** A stored value that is kept as JSON. `read` gets undefined for what is missing or damaged. */
export const useStoredJson = <Value>(key: string, read: (stored: unknown) => Value) =>
  useStoredValue<Value>(key, {
    read(text) {
      try {
        return read(text === null ? undefined : JSON.parse(text))
      } catch {
        return read(undefined)
      }
    },
    write: JSON.stringify,
  })

export const readTexts = (stored: unknown): readonly string[] =>
  Array.isArray(stored) ? stored.filter((item) => typeof item === 'string') : []
