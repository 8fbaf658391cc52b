/** Reads values out of records whose fields nobody vouches for. */
import { isRecord } from '@/lib/api-error'
import type { ToolCallBlock } from './types'

type OpenRecord = Record<string, unknown>

export const asRecord = (value: unknown): OpenRecord => (isRecord(value) ? value : {})

/** The text without surrounding blanks; the empty text for anything else. */
export const trimmedText = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** The first of the fields that holds a text with something in it. */
export function pickString(record: OpenRecord, ...keys: string[]): string {
  for (const key of keys) {
    const text = trimmedText(record[key])
    if (text) return text
  }
  return ''
}

/** Like `pickString`, with the text as it stands. */
export function pickRawString(record: OpenRecord, ...keys: string[]): string {
  for (const key of keys) {
    const value = record[key]
    if (typeof value === 'string' && value) return value
  }
  return ''
}

export function stringRecord(record: unknown): Record<string, string> | undefined {
  const texts = Object.entries(asRecord(record)).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  )
  return texts.length > 0 ? Object.fromEntries(texts) : undefined
}

/** Tools that speak MCP wrap the record that matters. */
export function structuredToolResult(result: unknown): OpenRecord {
  const record = asRecord(result)
  for (const wrapped of [record.structuredContent, record.structured_content]) {
    if (isRecord(wrapped) && Object.keys(wrapped).length > 0) return wrapped
  }
  return record
}

/** The background task that a tool call started, if any. */
export function taskIdFromToolBlock(block: ToolCallBlock): string {
  const result = block.result ?? block.output
  return (
    trimmedText(block.backgroundTask?.taskId) ||
    pickString(structuredToolResult(result), 'task_id', 'taskId') ||
    pickString(asRecord(result), 'task_id', 'taskId')
  )
}
