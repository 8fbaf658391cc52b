/** Reads values whose shape is not known. The page gets these through `utils/records`. */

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

/** The list itself; an empty one for anything else. */
export const asList = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** The text as it stands; undefined for anything else. */
export const optionalText = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** Undefined for a text that is missing or is no JSON; no JSON text has that value. */
export function parseJson(text: string | null | undefined): unknown {
  if (!text) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
