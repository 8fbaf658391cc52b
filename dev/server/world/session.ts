import { randomUUID } from 'node:crypto'

/** A numbered piece of an assistant's turn; which fields it has depends on its type. */
export interface Block {
  id: number
  type: 'text' | 'reasoning' | 'command' | 'notice' | 'attachments' | 'status' | 'error' | 'tool'
  [field: string]: unknown
}

/** A turn as the history writes it. */
export interface Turn {
  id: string
  /** A question and the reply to it share one. */
  turn_id: string
  turn_position: number
  role: 'user' | 'assistant' | 'system'
  timestamp: string
  text?: string
  messages?: Block[]
  [field: string]: unknown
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
