/** Reads a tool's result for its detail view. Whatever has an unexpected type counts as missing. */
import type { ToolCallBlock } from '@/store/chat/types'
import { asList, asRecord, asText, type OpenRecord } from '@/utils/records'
import { truncate } from './tool-values'

/** The structured content wherever the result has one, also an empty one; else the result itself. */
export const structuredOrRaw = (result: unknown): OpenRecord =>
  asRecord(asRecord(result).structuredContent ?? result)

/** The records that a call lists. While it runs there are none, whatever has arrived of them. */
export const listedRecords = ({ done, result }: ToolCallBlock, field: string): OpenRecord[] =>
  done ? asList(structuredOrRaw(result)[field]).map(asRecord) : []

/** The text parts of a `content` list, one under the other. */
export const textParts = (content: unknown): string =>
  asList(content)
    .map(asRecord)
    .map(({ type, text }) => (type === 'text' ? asText(text) : ''))
    .filter(Boolean)
    .join('\n')

export const extractTextContent = (content: unknown) => asText(content) || textParts(content)

/** What a result that is flagged as a failure says about it. */
export function flaggedErrorText(result: unknown): string {
  const { isError, content } = asRecord(result)
  return isError === true ? textParts(content) : ''
}

export function indentedJson(value: unknown): string {
  try {
    return JSON.stringify(value, null, 2) ?? String(value)
  } catch {
    // Cycles and big integers have no JSON form.
    return String(value)
  }
}

/** The tree of a page or a screen, which comes as one text or as its lines. */
export const snapshotText = (snapshot: unknown) => asText(snapshot) || asList(snapshot).map(String).join('\n')

/** The text that a tool returned, such as the content of a file or the list of a folder. */
export function outputText(result: unknown): string {
  if (result === undefined || result === null) return ''
  if (typeof result === 'string') return result
  const { content, structuredContent } = asRecord(result)
  const structured = asRecord(structuredContent)
  const text = [content, textParts(content) || undefined, structured.content, structured.output].find(
    (each) => typeof each === 'string',
  )
  return text ?? indentedJson(structuredContent ?? result)
}

/** The beginning of what a bot saw on a page or a screen. */
export const seenText = (text: string) => truncate(text, 1200)
