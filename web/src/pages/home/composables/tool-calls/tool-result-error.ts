/** Whether a tool call failed, and what it says about it. */
import type { ToolCallBlock } from '@/store/chat/types'
import { asRecord } from '@/utils/records'

const ENVELOPE_FIELDS = ['isError', 'content', 'structuredContent']

export function hasToolResultError({ done, result }: ToolCallBlock): boolean {
  const record = asRecord(result)
  return !!done && (record.isError === true || asRecord(record.structuredContent).isError === true)
}

export function toolResultErrorText(result: unknown): string {
  const record = asRecord(result)
  const structured = asRecord(record.structuredContent)
  const texts = [...contentTexts(record.content), ...contentTexts(structured.content)]
  for (const fields of [structured, record]) {
    const rest = Object.entries(fields).filter(([name]) => !ENVELOPE_FIELDS.includes(name))
    if (rest.length > 0) texts.push(JSON.stringify(Object.fromEntries(rest)))
  }
  return [...new Set(texts)].join('\n')
}

/** The texts of a result's `content`: one text, or a list of parts of which some are texts. */
export function contentTexts(content: unknown): string[] {
  const parts = typeof content === 'string' ? [content] : Array.isArray(content) ? content.map(partText) : []
  return parts.filter((text) => text.trim() !== '')
}

function partText(part: unknown): string {
  const { type, text } = asRecord(part)
  return type === 'text' && typeof text === 'string' ? text : ''
}
