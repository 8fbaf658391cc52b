import { notBuiltYet } from '@/store/chat/not-built-yet'
import type { QuickActionOptions } from '@/store/chat/commands'
import type {
  ACPRuntimeStatus,
  BotRecord,
  CatalogSkill,
  CommandEvent,
  CreateSessionOptions,
  FetchSessionsOptions,
  QueueItem,
  SessionActivityEvent,
  SessionQueues,
  SessionsPage,
  SessionSummary,
} from '@/store/chat/types'

export const DEFAULT_SESSION_TYPES = ['chat', 'discuss', 'acp_agent', 'schedule'] as const
export const DEFAULT_SESSION_PAGE_SIZE = 50

const later = <Call extends (...args: never[]) => unknown>(name: string): Call =>
  // The callers are typed already; the requests follow.
  ((...args: unknown[]) => notBuiltYet(name, ...args)) as never

type OfSession<Answer> = (botId: string, sessionId: string) => Promise<Answer>

export const fetchSessions =
  later<(botId: string, options?: FetchSessionsOptions) => Promise<SessionsPage>>('fetchSessions')
export const fetchSession = later<OfSession<SessionSummary>>('fetchSession')
export const createSession =
  later<(botId: string, options: CreateSessionOptions) => Promise<SessionSummary>>('createSession')
export const forkSessionFromTurn =
  later<
    (
      botId: string,
      sessionId: string,
      turnId: string,
      options?: { title?: string },
    ) => Promise<SessionSummary>
  >('forkSessionFromTurn')
export const updateSessionTitle =
  later<(botId: string, sessionId: string, title: string) => Promise<SessionSummary>>('updateSessionTitle')
export const updateSessionModelPreference = later<
  (
    botId: string,
    sessionId: string,
    modelId: string,
    reasoningEffort: string,
    expectedRevision: string,
  ) => Promise<SessionSummary>
>('updateSessionModelPreference')
export const fetchModelPreferenceSeed =
  later<(botId: string) => Promise<{ model_id?: string; reasoning_effort?: string }>>(
    'fetchModelPreferenceSeed',
  )
export const deleteSession = later<OfSession<void>>('deleteSession')
export const fetchBots = later<() => Promise<BotRecord[]>>('fetchBots')

type Enqueue = (botId: string, sessionId: string, text: string, invocationId?: string) => Promise<QueueItem>
type UpdateQueueItem = (botId: string, sessionId: string, itemId: string, text: string) => Promise<QueueItem>
type DeleteQueueItem = (botId: string, sessionId: string, itemId: string) => Promise<void>
/** An empty `beforeId` moves the item to the end. */
type ReorderQueue = (
  botId: string,
  sessionId: string,
  itemId: string,
  beforeId: string,
) => Promise<QueueItem[]>

export const queueItemText = (item: QueueItem) => item.text ?? ''
export const fetchSessionQueues = later<OfSession<SessionQueues>>('fetchSessionQueues')
export const enqueueSteerQueue = later<Enqueue>('enqueueSteerQueue')
export const enqueueFollowUpQueue = later<Enqueue>('enqueueFollowUpQueue')
export const updateSteerQueueItem = later<UpdateQueueItem>('updateSteerQueueItem')
export const updateFollowUpQueueItem = later<UpdateQueueItem>('updateFollowUpQueueItem')
export const deleteSteerQueueItem = later<DeleteQueueItem>('deleteSteerQueueItem')
export const deleteFollowUpQueueItem = later<DeleteQueueItem>('deleteFollowUpQueueItem')
export const promoteFollowUpQueueItemToSteer = later<
  (botId: string, sessionId: string, itemId: string) => Promise<unknown>
>('promoteFollowUpQueueItemToSteer')
export const reorderSteerQueue = later<ReorderQueue>('reorderSteerQueue')
export const reorderFollowUpQueue = later<ReorderQueue>('reorderFollowUpQueue')

type ChooseRuntimeOption = (botId: string, sessionId: string, choice: string) => Promise<ACPRuntimeStatus>

export const ensureACPRuntime = later<OfSession<ACPRuntimeStatus>>('ensureACPRuntime')
export const setACPRuntimeModel = later<ChooseRuntimeOption>('setACPRuntimeModel')
export const setACPRuntimeMode = later<ChooseRuntimeOption>('setACPRuntimeMode')
export const setACPRuntimeReasoning = later<ChooseRuntimeOption>('setACPRuntimeReasoning')
export const fetchACPAgentOptions =
  later<
    (
      botId: string,
      options: { agentId: string; botAgentId?: string; projectPath?: string; modelId?: string },
    ) => Promise<ACPRuntimeStatus>
  >('fetchACPAgentOptions')

export const fetchSafeSkillCatalog =
  later<(botId: string) => Promise<CatalogSkill[]>>('fetchSafeSkillCatalog')
export const executeQuickAction =
  later<(botId: string, actionId: string, options?: QuickActionOptions) => Promise<CommandEvent>>(
    'executeQuickAction',
  )
/** One attempt: it ends with the stream, whyever that ended. */
export const streamBotSessionsActivityEvents = later<
  (botId: string, signal: AbortSignal, onEvent: (event: SessionActivityEvent) => void) => Promise<void>
>('streamBotSessionsActivityEvents')
