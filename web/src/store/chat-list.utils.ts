/** Small rules on sessions, lists and titles that the chat store and several screens share. */
import { isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { trimmedText } from '@/utils/records'
import type { SessionSummary } from './chat/types'

/** The sessions that lists show: all but those of subagents. */
export const DEFAULT_SESSION_TYPES: readonly string[] = ['chat', 'discuss', 'acp_agent', 'schedule']

const provisionalTitleMaxRunes = 50
/** Limits the text that is searched for Markdown marks: in a pasted log the search would take seconds. */
const TITLE_SOURCE_LENGTH = 2000

/**
 * The order of sessions on the screen, newest first: for Recents, folders and the search. A message or a run moves its
 * session up through `touchKnownSession` in `session-list.ts`.
 */
export function sortByRecency<Session extends SessionSummary>(sessions: readonly Session[]): Session[] {
  const changedAt = ({ updated_at, created_at }: SessionSummary) => updated_at || created_at || ''
  return [...sessions].sort((a, b) => {
    const [first, second] = [changedAt(a), changedAt(b)]
    return first === second ? 0 : first < second ? 1 : -1
  })
}

/** Adds or updates an item in a list that is sorted by id. A known item stays the same object. Returns the list. */
export function upsertById<Item extends { id: number }>(items: Item[], item: Item): Item[] {
  const known = items.find(({ id }) => id === item.id)
  if (!known) {
    items.push(item)
    return items.sort((a, b) => a.id - b.id)
  }
  for (const key of Object.keys(known)) if (!(key in item)) Reflect.deleteProperty(known, key)
  Object.assign(known, item)
  return items
}

export function normalizedSessionMode({ session_mode, type }: SessionSummary): string {
  const olderType = trimmedText(type)
  return trimmedText(session_mode) || (olderType === 'acp_agent' ? 'chat' : olderType) || 'chat'
}

export const normalizedRuntimeType = ({ runtime_type, type }: SessionSummary): string =>
  trimmedText(runtime_type) || (type === 'acp_agent' ? 'acp_agent' : 'model')

export const isAgentRuntimeType = (runtimeType: string) =>
  runtimeType === 'acp_agent' || isDirectBotAgentRuntime(runtimeType)

/** Whether the user can't write here: the session belongs to a schedule, or to a conversation of another platform. */
export function isReadOnlySession({ type, channel_type }: SessionSummary): boolean {
  const channel = trimmedText(channel_type).toLowerCase()
  return trimmedText(type) === 'schedule' || (channel !== '' && channel !== 'local')
}

/** The last line that isn't blank. Of a line that progress output rewrites, only the newest text. */
export function latestOutputLine(outputTail: string | undefined): string {
  const text = (outputTail ?? '').trimEnd()
  const start = Math.max(text.lastIndexOf('\n'), text.lastIndexOf('\r')) + 1
  return text.slice(start).trim()
}

const FENCED_CODE = /```[\s\S]*?```/g
const MARKDOWN_IN_TITLES: readonly [mark: RegExp, replacement: string][] = [
  [FENCED_CODE, ' '],
  [/`([^`]+)`/g, '$1'],
  [/!\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/\[([^\]]+)\]\([^)]*\)/g, '$1'],
  [/^\s{0,3}#{1,6}\s+/gm, ''],
  [/^\s*>+\s?/gm, ''],
  [/^\s*[-*+]\s+/gm, ''],
  [/^\s*\d+\.\s+/gm, ''],
  [/\*\*|\*|__|~~/g, ''],
  [/\|/g, ' '],
]

export const stripMarkdownForTitle = (text: string) =>
  MARKDOWN_IN_TITLES.reduce((rest, [mark, replacement]) => rest.replace(mark, replacement), text)

/** The title of a new chat until the server has one. */
export function provisionalSessionTitle(text: string): string {
  const start = text.replace(FENCED_CODE, ' ').slice(0, TITLE_SOURCE_LENGTH)
  const [firstLine = ''] = stripMarkdownForTitle(start).trim().split('\n', 1)
  const characters = [...firstLine.replace(/\s+/g, ' ').trim()]
  const isLong = characters.length > provisionalTitleMaxRunes
  return isLong ? `${characters.slice(0, provisionalTitleMaxRunes).join('')}…` : characters.join('')
}
