/** Reads what a tool call was given and what it answered, and cuts it to what a row has room for. */
import { structuredToolResult } from '@/store/chat/tool-results'
import { asRecord, isFiniteNumber, pickRawString as pickString } from '@/utils/records'
import type { ToolCallBlock } from '@/store/chat/types'
import { linesOf } from '@/utils/unified-diff'

export { pickString }
export type ToolInput = Record<string, unknown>

export function pickNumber(record: ToolInput, ...keys: string[]): number {
  return keys.map((key) => record[key]).find(isFiniteNumber) ?? 0
}

export const resultObject = ({ result }: ToolCallBlock) => structuredToolResult(result)

export const truncate = (text = '', max = 60) => (text.length > max ? `${text.slice(0, max)}…` : text)

export const basename = (path = '') => path.split('/').findLast(Boolean) ?? path

export function firstLine(text = '', max = 80): string {
  const end = text.indexOf('\n')
  return truncate(end < 0 ? text : `${text.slice(0, end)} …`, max)
}

export const lineCount = (text = '') => linesOf(text).length

export function hostnameOrUrl(url = ''): string {
  return URL.parse(url)?.hostname || url
}

const firstQuestion = ({ questions }: ToolInput) =>
  Array.isArray(questions) ? asRecord(questions[0]) : undefined
export const firstQuestionText = (input: ToolInput) => pickString(firstQuestion(input) ?? {}, 'text')
export const firstQuestionKind = (input: ToolInput) => pickString(firstQuestion(input) ?? {}, 'kind')

export const isBackgroundInput = ({ run_in_background, runInBackground }: ToolInput) =>
  run_in_background === true || runInBackground === true

/** The words of a message that the bot sends to somebody. */
export const sendText = (input: ToolInput) =>
  pickString(input, 'text') || pickString(asRecord(input.message), 'text') || pickString(input, 'message')

const LEFT_RUNNING_STATUS = 'running_in_background'

/** A command that was still at work when its turn ended, and the process that does it, if that is known. */
export function execLeftRunning(result: ToolInput | undefined): { processId: string } | undefined {
  if (result?.status !== LEFT_RUNNING_STATUS) return undefined
  const id = result.process_id ?? result.processId
  return { processId: typeof id === 'string' ? id : '' }
}
