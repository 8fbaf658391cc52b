import type { SessionActivityEvent } from '@/store/chat/types'
import type { State } from '../core/state'
import type { Chat } from '../world/chats'

/** The topic of GET /bots/{bot_id}/sessions/events. */
export const activityTopic = (botId: string) => `session activity ${botId}`

export function publishActivity(state: State, botId: string, event: SessionActivityEvent) {
  state.publish(activityTopic(botId), event)
}

/** Tells of a change in the session's history: every window that doesn't follow it live reads it again. */
export function touchSession(state: State, { record }: Chat, reason: string) {
  record.updated_at = new Date().toISOString()
  const { id: session_id, updated_at } = record
  publishActivity(state, record.bot_id, { type: 'session_touched', session_id, reason, updated_at })
}

export function renameSession(state: State, { record }: Chat, title: string) {
  record.title = title
  publishActivity(state, record.bot_id, { type: 'session_title_changed', session_id: record.id, title })
}

/** Tells whether older parts of the session are being condensed. */
export function reportCompaction(state: State, { record }: Chat, isRunning: boolean) {
  const session_ids = isRunning ? [record.id] : []
  publishActivity(state, record.bot_id, { type: 'session_compaction', session_ids })
}
