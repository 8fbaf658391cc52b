/** The server's records of sessions, their queues and what surrounds them, as the chat reads them. */
import type { SessionSummary } from '@tavro/sdk'
import type { RequestedSkill, UITurn } from './turn-types'

export type {
  BotRecord,
  QueueItem,
  SessionActivityEvent,
  SessionQueues,
  SessionSummary,
  Workdir,
} from '@tavro/sdk'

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

export interface LocatedMessages {
  items: UITurn[]
  target_id?: string
  target_external_message_id?: string
}

export type CatalogSkill = RequestedSkill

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
