import { parseJson } from './records'
import { useStoredValue } from './stored-value'

/** A stored value that is kept as JSON. `read` gets undefined for what is missing or damaged. */
export const useStoredJson = <Value>(key: string, read: (stored: unknown) => Value) =>
  useStoredValue<Value>(key, {
    read: (text) => read(parseJson(text)),
    write: JSON.stringify,
  })

export const readTexts = (stored: unknown): readonly string[] =>
  Array.isArray(stored) ? stored.filter((item) => typeof item === 'string') : []
