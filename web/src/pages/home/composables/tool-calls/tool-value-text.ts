/** Turns the values of tool calls, which can have any shape, into readable text. */
import { isRecord } from '@/utils/records'

export function readableValue(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value === 'string') return value
  try {
    return JSON.stringify(value) ?? String(value)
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
