/** The server's records of sessions, their queues and what surrounds them, as the chat reads them. */
import type { RequestedSkill, UITurn } from './turn-types'

export interface SessionSummary {
  id: string
  bot_id?: string
  title?: string
  /** "chat", "discuss", "acp_agent", "schedule" or "subagent"; absent counts as "chat". */
  type?: string
  session_mode?: string
  /** What answers: "model", a direct agent ("codex", "claude-code", "grok-build") or "acp_agent". */
  runtime_type?: string
  /** "local" or absent for conversations of this client, else the platform it came from. */
  channel_type?: string
  workdir_id?: string
  bot_agent_id?: string
  metadata?: Record<string, unknown>
  runtime_metadata?: Record<string, unknown>
  route_metadata?: Record<string, unknown>
  preferred_chat_model_id?: string
  preferred_external_model_id?: string
  preferred_reasoning_effort?: string
  model_preference_revision?: string
  created_by_user_id?: string
  created_at?: string
  updated_at?: string
}

/** `forked_from` in a session's metadata. */
export interface ForkOrigin {
  session_id?: string
  title?: string
  message_id?: string
  /** The last message that the fork inherited. */
  fork_message_id?: string
}

export interface SessionsPage {
  items: SessionSummary[]
  nextCursor: string | null
}

export interface FetchSessionsOptions {
  types?: readonly string[]
  parentSessionId?: string
  workdirId?: string
  cursor?: string | null
  limit?: number
}

export interface CreateSessionOptions {
  title?: string
  botAgentId?: string
  type?: string
  sessionMode?: string
  runtimeType?: string
  metadata?: Record<string, unknown>
  runtimeMetadata?: Record<string, unknown>
  workdirId?: string
  preferredChatModelId?: string
  preferredReasoningEffort?: string
}

export interface QueueItem {
  item_id: string
  text?: string
  [field: string]: unknown
}

export interface SessionQueues {
  steer?: QueueItem[]
  follow_up?: QueueItem[]
  /** The session's current run can take steer input. */
  steer_supported?: boolean
}

export interface LocatedMessages {
  items: UITurn[]
  target_id?: string
  target_external_message_id?: string
}

export type CatalogSkill = RequestedSkill

/** The bot record of the server, of which the chat reads these fields. */
export interface BotRecord {
  id: string
  /** Its slug, as in addresses. */
  name?: string
  display_name?: string
  avatar_url?: string
  /** "creating" and "deleting" bots are not ready to chat. */
  status?: string
  /** What the signed-in person may do with the bot. */
  current_user_permissions?: string[]
  [field: string]: unknown
}

export interface Workdir {
  id: string
  name?: string
  path?: string
  workspace_target_id?: string
  /** "remote" for a folder on another computer. */
  target_kind?: string
  archived?: boolean
  [field: string]: unknown
}

/** An event of the stream that reports what happens to a bot's sessions. */
export interface SessionActivityEvent {
  type: string
  session_id?: string
  session_ids?: string[]
  title?: string
  updated_at?: string
  reason?: string
  cache_invalidation?: boolean
}

/** How a chat target is to be treated. */
export interface ChatTarget {
  kind: 'session' | 'draft-external-agent' | 'draft-native'
  sessionId: string | null
  /** Null while the summary is not known. */
  session: SessionSummary | null
  /** "unknown" while the summary is not known. */
  runtimeType: string
  isExternalAgent: boolean
  isPendingExternalAgent: boolean
  metadata: Record<string, unknown>
  explicitSelection: boolean
}

/** An external agent chosen for a draft, whose session does not exist yet. */
export interface ExternalAgentInput {
  /** "acp" or a direct runtime: "codex", "claude-code", "grok-build". */
  runtime?: string
  agentId: string
  botAgentId?: string
  projectPath?: string
  sessionMode?: 'chat' | 'discuss'
  acpModelId?: string
  acpReasoningEffort?: string
  permissionMode?: string
  planMode?: boolean
  title?: string
}

export interface ACPRuntimeStatus {
  session_id?: string
  agent_id?: string
  project_path?: string
  models?: { available_models?: { id: string; [field: string]: unknown }[]; current_model_id?: string }
  modes?: {
    available_modes?: { id: string; [field: string]: unknown }[]
    current_mode_id?: string
    supported?: boolean
  }
  reasoning?: { available_efforts?: { id: string; [field: string]: unknown }[]; current_effort?: string }
  available_commands?: Record<string, unknown>[]
  [field: string]: unknown
}

export interface PendingExternalAgentState {
  input: ExternalAgentInput
  metadata: Record<string, unknown>
  runtimeStatus: ACPRuntimeStatus | null
  ensuring: boolean
}
