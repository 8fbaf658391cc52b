/** The server's records of sessions, their queues and what surrounds them, as the chat reads them. */
import type { AcpRuntimeStatus, SessionSummary } from '@tavro/sdk'
import type { RequestedSkill, UITurn } from './turn-types'

export type { BotRecord, QueueItem, SessionActivityEvent, SessionSummary, Workdir } from '@tavro/sdk'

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
}

/** An external agent that was chosen for a draft, whose session does not exist yet. */
export interface ExternalAgentInput {
  /** "acp", or the name of an agent that the server runs directly. */
  runtime?: string
  agentId: string
  botAgentId?: string
  projectPath?: string
  sessionMode?: 'chat' | 'discuss'
  acpModelId?: string
  acpReasoningEffort?: string
  /** The model of an agent that the server runs directly. Its session gets it with the first message. */
  modelId?: string
  reasoningEffort?: string
  permissionMode?: string
  planMode?: boolean
  title?: string
}

/** Who was chosen to answer a new chat: an agent, or null for the bot itself. Undefined while nobody has chosen. */
export type AgentChoice = ExternalAgentInput | null | undefined

export type { AcpRuntimeStatus as ACPRuntimeStatus }

export interface PendingExternalAgentState {
  input: ExternalAgentInput
  metadata: Record<string, unknown>
  runtimeStatus: AcpRuntimeStatus | null
  ensuring: boolean
}
