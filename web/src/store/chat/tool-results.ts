import { asRecord, isRecord, type OpenRecord, pickString, trimmedText } from '@/utils/records'
import type { ToolCallBlock } from './types'

/** The record within a result. Tools that speak MCP wrap it. */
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
