import { randomUUID } from 'node:crypto'
import type { ChatAttachment, ToolCallBlock, UIMessage, UITurn } from '@/store/chat/types'

/** A tool call, with the change that it made to a file as a unified diff. */
export type ToolBlock = ToolCallBlock & { diff?: string }

/** A numbered piece of an assistant's turn. */
export type Block = Exclude<UIMessage, ToolCallBlock> | ToolBlock

/** A turn as the history writes it. */
export interface Turn extends UITurn {
  id: string
  /** A question and the reply to it share one. */
  turn_id: string
  turn_position: number
  timestamp: string
  attachments?: ChatAttachment[]
  messages?: Block[]
}

/** A session as the data plane writes it. */
export interface SessionRecord {
  id: string
  bot_id: string
  title: string
  type: 'chat' | 'discuss' | 'acp_agent' | 'schedule' | 'subagent'
  session_mode: 'chat' | 'discuss' | 'schedule'
  runtime_type: string
  channel_type: string
  created_by_user_id: string
  created_at: string
  updated_at: string
  model_preference_revision: string
  workdir_id?: string
  bot_agent_id?: string
  preferred_chat_model_id?: string
  preferred_external_model_id?: string
  preferred_reasoning_effort?: string
  metadata: Record<string, unknown>
  runtime_metadata: Record<string, unknown>
  route_metadata?: Record<string, unknown>
}

export function newSession(botId: string, userId: string, more: Partial<SessionRecord> = {}): SessionRecord {
  const now = new Date().toISOString()
  return {
    id: randomUUID(),
    bot_id: botId,
    title: '',
    type: 'chat',
    session_mode: 'chat',
    runtime_type: 'model',
    channel_type: 'local',
    created_by_user_id: userId,
    created_at: now,
    updated_at: now,
    model_preference_revision: '1',
    metadata: {},
    runtime_metadata: {},
    ...more,
  }
}

export type ModelChoice = Pick<SessionRecord, 'preferred_chat_model_id' | 'preferred_reasoning_effort'>

/** Remembers the chosen model; a new choice gets a new revision, by which older ones are told apart. */
export function preferModel(record: SessionRecord, choice: ModelChoice) {
  // Clients name every model as the chat model; an external agent's is kept apart from the platform's.
  const field = record.runtime_type === 'model' ? 'preferred_chat_model_id' : 'preferred_external_model_id'
  const model = choice.preferred_chat_model_id ?? record[field]
  const effort = choice.preferred_reasoning_effort ?? record.preferred_reasoning_effort
  if (model === record[field] && effort === record.preferred_reasoning_effort) return
  record[field] = model
  record.preferred_reasoning_effort = effort
  record.model_preference_revision = String(Number(record.model_preference_revision) + 1)
}
