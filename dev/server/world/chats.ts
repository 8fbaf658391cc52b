import { randomUUID } from 'node:crypto'
import { Failure } from '../core/failure'
import { slice, type State } from '../core/state'
import { readSeededChats } from '../seed/read'
import { type Bot, bots } from './bots'
import type { SessionRecord, Turn } from './session'

export type AttentionKind = 'reply' | 'failed' | 'needs_input' | 'update'

export interface Chat {
  record: SessionRecord
  /** Oldest first. */
  turns: Turn[]
  /** Why and when it last needed its user. */
  attention?: { kind: AttentionKind; at: string; scheduleId?: string }
  /** The time up to which the user has read the session, and the time at which it was marked unread. */
  readAt?: string
  markedAt?: string
  /** Reports of background tasks whose time has not come yet. */
  dueReports?: Turn[]
}

/** Every session of every bot, by id. */
export const chats = slice<Map<string, Chat>>(
  'chats',
  () => new Map(readSeededChats().map((chat) => [chat.record.id, chat])),
  { onRestore: (restored) => restored.forEach(settleCutOffWork) },
)

function settleCutOffWork(chat: Chat) {
  endCutOffReply(chat)
  chat.turns.push(...(chat.dueReports?.splice(0) ?? []))
}

/** Adds an error as the reply to the last prompt if a killed server left that without one. */
function endCutOffReply({ record, turns }: Chat) {
  const prompt = turns.at(-1)
  if (record.channel_type !== 'local' || prompt?.role !== 'user') return
  const { turn_id, turn_position, timestamp } = prompt
  const error = { id: 0, type: 'error', code: 'runtime_owner_lease_expired' } as const
  turns.push({ id: randomUUID(), role: 'assistant', turn_id, turn_position, timestamp, messages: [error] })
}

/** The bot's session with that id; one of another bot doesn't exist here. */
export function chatOf(state: State, bot: Bot, sessionId: string): Chat {
  const chat = chats(state).get(sessionId)
  if (chat?.record.bot_id !== bot.id) throw new Failure(404, 'session.not_found')
  return chat
}

/** Finds a session by its id or title, for the control address. */
export function namedChat(state: State, idOrTitle: string): Chat {
  const found = [...chats(state).values()].find(
    ({ record }) => record.id === idOrTitle || record.title === idOrTitle,
  )
  if (!found) throw new Failure(404, 'session.not_found')
  return found
}

const unreadRecord = ({ record, attention, markedAt }: Chat) => ({
  session_id: record.id,
  bot_id: record.bot_id,
  title: record.title,
  attention_kind: markedAt ? 'marked' : (attention?.kind ?? ''),
  attention_at: markedAt ?? attention?.at ?? '',
  read_through: markedAt ?? attention?.at ?? '',
  marked: Boolean(markedAt),
  schedule_id: attention?.scheduleId ?? '',
})

/** The session's unread item; undefined when the user has read it. */
export function unreadItem(chat: Chat) {
  const since = chat.markedAt ?? chat.attention?.at
  return since && since > (chat.readAt ?? '') ? unreadRecord(chat) : undefined
}

/** The topic of GET /users/me/attention/events, which follows one team. */
export const attentionTopic = (teamId: string, userId: string) => `attention ${teamId} ${userId}`

/** Sends an event to every open page of the session's user. */
export function publishAttention(state: State, { record }: Chat, event: object) {
  const teamId = bots(state).get(record.bot_id)?.teamId ?? ''
  state.publish(attentionTopic(teamId, record.created_by_user_id), event)
}

/** Marks the session as needing its user: a reply is ready, a run failed or waits for an answer. */
export function raiseAttention(state: State, chat: Chat, kind: AttentionKind, scheduleId?: string) {
  chat.attention = { kind, at: new Date().toISOString(), scheduleId }
  chat.markedAt = undefined
  publishAttention(state, chat, { type: 'session_attention', ...unreadRecord(chat) })
}
