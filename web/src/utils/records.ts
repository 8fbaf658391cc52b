/** Reads values whose shape is not known: stored JSON, tool arguments, metadata, error bodies. */
import { asRecord, asText, firstText, type OpenRecord } from '@shared/records'

export * from '@shared/records'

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
