/** Reads values whose shape is not known: stored JSON, tool arguments, metadata, error bodies. */

export type OpenRecord = Record<string, unknown>

/** An object with named fields; a list is none. */
export const isRecord = (value: unknown): value is OpenRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The record itself; an empty one for anything else. */
export const asRecord = (value: unknown): OpenRecord => (isRecord(value) ? value : {})

/** The text as it stands; the empty text for anything else. */
export const asText = (value: unknown) => (typeof value === 'string' ? value : '')

/** The text without surrounding blanks; the empty text for anything else. */
export const trimmedText = (value: unknown) => asText(value).trim()

/** The first value that is a text with something in it, trimmed; else the empty text. */
export const firstText = (...values: unknown[]) => values.map(trimmedText).find(Boolean) ?? ''

/** The first of the fields that holds a text with something in it. */
export function pickString(record: OpenRecord, ...keys: string[]): string {
  return firstText(...keys.map((key) => record[key]))
}

/** Like `pickString`, with the text as it stands. */
export function pickRawString(record: OpenRecord, ...keys: string[]): string {
  return keys.map((key) => asText(record[key])).find(Boolean) ?? ''
}

/** The fields that hold a text; nothing when there is none. */
export function stringRecord(record: unknown): Record<string, string> | undefined {
  const texts = Object.entries(asRecord(record)).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  )
  return texts.length > 0 ? Object.fromEntries(texts) : undefined
}
