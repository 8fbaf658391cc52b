/** Writes the open records of tool calls so that people can read them. */
import { isRecord } from '@/utils/records'

/** Characters shown at most: laying out more would freeze the page. */
const MAX_SHOWN = 20_000

export const readableText = (text: string) =>
  text.length > MAX_SHOWN ? `${text.slice(0, MAX_SHOWN)}…` : text

export function readableValue(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value === 'string') return readableText(value)
  try {
    return readableText(JSON.stringify(value) ?? String(value))
  } catch {
    return String(value)
  }
}

/** One row for each field that has a value. */
export function fieldRows(record: unknown): { name: string; value: string }[] {
  if (!isRecord(record)) return []
  return Object.entries(record)
    .map(([name, value]) => ({ name, value: readableValue(value) }))
    .filter(({ value }) => value !== '')
}
