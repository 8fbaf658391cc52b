/**
 * The chat's calls to the server, apart from its history. They store nothing and repeat nothing: order, retries and
 * late answers are up to the callers. A refused call rejects with the server's error.
 */
import {
  deleteBotsByBotIdSessionsBySessionId,
  deleteBotsByBotIdSessionsBySessionIdFollowUpQueueByItemId,
  deleteBotsByBotIdSessionsBySessionIdSteerQueueByItemId,
  getBots,
  getBotsByBotIdAcpOptions,
  getBotsByBotIdSessions,
  getBotsByBotIdSessionsBySessionId,
  getBotsByBotIdSessionsBySessionIdQueue,
  getBotsByBotIdSessionsEvents,
  getBotsByBotIdSessionsModelPreferenceSeed,
  getBotsByBotIdSkillsCatalog,
  patchBotsByBotIdSessionsBySessionId,
  patchBotsByBotIdSessionsBySessionIdAcpRuntimeMode,
  patchBotsByBotIdSessionsBySessionIdAcpRuntimeModel,
  patchBotsByBotIdSessionsBySessionIdAcpRuntimeReasoning,
  patchBotsByBotIdSessionsBySessionIdFollowUpQueueByItemId,
  patchBotsByBotIdSessionsBySessionIdSteerQueueByItemId,
  postBotsByBotIdQuickActionsExecute,
  postBotsByBotIdSessions,
  postBotsByBotIdSessionsBySessionIdAcpRuntime,
  postBotsByBotIdSessionsBySessionIdFollowUpQueue,
  postBotsByBotIdSessionsBySessionIdFollowUpQueueByItemIdSteer,
  postBotsByBotIdSessionsBySessionIdFork,
  postBotsByBotIdSessionsBySessionIdSteerQueue,
  putBotsByBotIdSessionsBySessionIdFollowUpQueueReorder,
  putBotsByBotIdSessionsBySessionIdSteerQueueReorder,
  type SessionChange,
} from '@tavro/sdk'
import { fetchSSEProblem } from '@/lib/json-sse'
import { asList, asText, isRecord, parseJson, trimmedText } from '@/utils/records'
import { normalizeRequestedSkills } from '@/store/chat-list.normalize'
import { DEFAULT_SESSION_TYPES } from '@/store/chat-list.utils'
import type {
  ACPRuntimeStatus,
  BotRecord,
  CatalogSkill,
  CommandEvent,
  CreateSessionOptions,
  FetchSessionsOptions,
  QueueItem,
  QuickActionOptions,
  SessionActivityEvent,
  SessionsPage,
  SessionSummary,
} from '@/store/chat/types'
import { randomUUID } from '@/utils/random-uuid'

/**
 * This is the same list that `fetchSessions` falls back to, so a caller who passes it gets what
 * leaving `types` out would give.
 */
export { DEFAULT_SESSION_TYPES }
/**
 * Stands in for a limit that is null or undefined. A limit of 0 reaches the server as 0, because
 * `??` lets it through.
 */
export const DEFAULT_SESSION_PAGE_SIZE = 50

/**
 * Unwraps the body of an answer. The calls given to it set `throwOnError`, so a refused one
 * rejects at the `await` and its `data` is never read.
 */
const answerOf = async <Body>(call: Promise<{ data: Body }>) => (await call).data

/** Undefined for an empty text, so that the field is left out of the request. */
const optional = (text: string | null | undefined) => trimmedText(text) || undefined

/**
 * Trims an id that a request can't do without, and throws before anything is sent: `required('  ',
 * 'bot id')` fails with "bot id is required". Its callers are async functions, so theirs see a
 * rejected promise and no synchronous throw.
 */
function required(text: string, name: string): string {
  const value = trimmedText(text)
  if (!value) throw new Error(`${name} is required`)
  return value
}

/**
 * Trims but, unlike `required`, lets an empty id pass. A function that must not ask the server
 * without a bot has to check that itself, as `fetchSessions` does.
 */
const botPath = (botId: string) => ({ bot_id: botId.trim() })
const sessionPath = (botId: string, sessionId: string) => ({
  ...botPath(botId),
  session_id: sessionId.trim(),
})

/**
 * Reads one page. To go on, the caller hands `nextCursor` back as `cursor` until it is null; a
 * null or blank cursor asks for the first page. The default for `types` replaces only undefined:
 * an empty list goes out as an empty text.
 */
export async function fetchSessions(
  botId: string,
  { types = DEFAULT_SESSION_TYPES, parentSessionId, workdirId, cursor, limit }: FetchSessionsOptions = {},
): Promise<SessionsPage> {
  // With no bot chosen there is nothing to ask for. The null cursor also ends a caller's loop over
  // the pages after this one.
  if (!botId.trim()) return { items: [], nextCursor: null }
  const page = await answerOf(
    getBotsByBotIdSessions({
      path: botPath(botId),
      query: {
        types: types
          .map((type) => type.trim())
          .filter(Boolean)
          .join(','),
        parent_session_id: optional(parentSessionId),
        workdir_id: optional(workdirId),
        // The runs of a schedule are listed with the schedule.
        hide_schedule_runs: true,
        limit: limit ?? DEFAULT_SESSION_PAGE_SIZE,
        cursor: optional(cursor),
      },
      throwOnError: true,
    }),
  )
  // A cursor that is absent or blank becomes null, the one sign for the last page. Without this, a
  // caller comparing with null would go on and read the first page again.
  return { items: page.items ?? [], nextCursor: optional(page.next_cursor) ?? null }
}

/**
 * Rejects when there is no such session, instead of answering with nothing; callers tell the case
 * by the code of the error.
 */
export const fetchSession = (botId: string, sessionId: string) =>
  answerOf(getBotsByBotIdSessionsBySessionId({ path: sessionPath(botId, sessionId), throwOnError: true }))

/**
 * The title is sent even when it is empty, while blank ids and preferences are left out of the
 * request. `type`, `session_mode`, `runtime_type` and both metadata fields go out as given. The
 * channel is fixed: a session made here is a `local` one.
 */
export async function createSession(botId: string, options: CreateSessionOptions): Promise<SessionSummary> {
  return answerOf(
    postBotsByBotIdSessions({
      path: { bot_id: required(botId, 'bot id') },
      body: {
        title: options.title ?? '',
        bot_agent_id: optional(options.botAgentId),
        channel_type: 'local',
        type: options.type,
        session_mode: options.sessionMode,
        runtime_type: options.runtimeType,
        metadata: options.metadata,
        runtime_metadata: options.runtimeMetadata,
        workdir_id: optional(options.workdirId),
        preferred_chat_model_id: optional(options.preferredChatModelId),
        preferred_reasoning_effort: optional(options.preferredReasoningEffort),
      },
      throwOnError: true,
    }),
  )
}

/**
 * Copies a conversation from one of its turns into a new session and answers with the new one. All
 * three ids are checked before the request is made, in the order bot, session, turn, so the first
 * blank one names the error.
 */
export async function forkSessionFromTurn(
  botId: string,
  sessionId: string,
  turnId: string,
  { title }: { title?: string } = {},
): Promise<SessionSummary> {
  return answerOf(
    postBotsByBotIdSessionsBySessionIdFork({
      path: { bot_id: required(botId, 'bot id'), session_id: required(sessionId, 'session id') },
      body: { turn_id: required(turnId, 'turn id'), title: optional(title) },
      throwOnError: true,
    }),
  )
}

/**
 * The shared way to change a session. The body holds just the fields that its caller wants
 * changed, so renaming a session doesn't send a model preference along, and the other way round.
 */
const updateSession = (botId: string, sessionId: string, body: SessionChange) =>
  answerOf(
    patchBotsByBotIdSessionsBySessionId({ path: sessionPath(botId, sessionId), body, throwOnError: true }),
  )

/**
 * The title goes out untrimmed, also when it is blank. A caller that wants neither has to see to
 * it first.
 */
export const updateSessionTitle = (botId: string, sessionId: string, title: string) =>
  updateSession(botId, sessionId, { title })

/** Refused when another client has changed the preference since this revision was read. */
export const updateSessionModelPreference = (
  botId: string,
  sessionId: string,
  modelId: string,
  reasoningEffort: string,
  expectedRevision: string,
) =>
  updateSession(botId, sessionId, {
    expected_model_preference_revision: expectedRevision,
    preferred_chat_model_id: modelId,
    preferred_reasoning_effort: reasoningEffort,
  })

/**
 * Takes a bot and no session: the answer is a model and a reasoning effort to begin with, before a
 * session has a preference of its own.
 */
export const fetchModelPreferenceSeed = (botId: string) =>
  answerOf(getBotsByBotIdSessionsModelPreferenceSeed({ path: botPath(botId), throwOnError: true }))

/**
 * Waits for the server's answer but drops its body, so a caller learns only that the call
 * succeeded.
 */
export async function deleteSession(botId: string, sessionId: string): Promise<void> {
  await deleteBotsByBotIdSessionsBySessionId({ path: sessionPath(botId, sessionId), throwOnError: true })
}

/**
 * Asks for the raw text and parses it here, so that an empty answer can be told from an empty
 * list. The first fails, the second gives no bots.
 */
export async function fetchBots(): Promise<BotRecord[]> {
  // The client would make an empty record of an empty answer, and the window would be left without a bot.
  const text: unknown = await answerOf(getBots({ throwOnError: true, parseAs: 'text' }))
  const answer = parseJson(asText(text))
  // Throwing keeps a broken answer apart from an account without bots. Below, the cast checks
  // nothing: the entries are passed on as bots without a look at their fields.
  if (!isRecord(answer)) throw new SyntaxError('The list of bots is no record')
  return asList(answer.items) as BotRecord[]
}

const queuePath = sessionPath
/**
 * The item id is trimmed like the two others, but an empty one isn't refused here.
 */
const queueItemPath = (botId: string, sessionId: string, itemId: string) => ({
  ...queuePath(botId, sessionId),
  item_id: itemId.trim(),
})

/**
 * An item without a text reads as an empty one, so callers can show or edit it without a check of
 * their own.
 */
export const queueItemText = (item: QueueItem) => item.text ?? ''

/**
 * One call brings both queues, under `steer` and `follow_up`, so the two lists belong to the same
 * answer.
 */
export const fetchSessionQueues = (botId: string, sessionId: string) =>
  answerOf(getBotsByBotIdSessionsBySessionIdQueue({ path: queuePath(botId, sessionId), throwOnError: true }))

/** The steer queue and the follow-up queue have the same calls. Each of these functions makes one for either queue. */
const enqueueWith =
  (post: typeof postBotsByBotIdSessionsBySessionIdSteerQueue<true>) =>
  (botId: string, sessionId: string, text: string, invocationId?: string) =>
    answerOf(
      post({
        path: queuePath(botId, sessionId),
        // The server knows a repeated input by its id, so a retry has to pass the same one.
        body: { invocation_id: optional(invocationId) ?? randomUUID(), text },
        throwOnError: true,
      }),
    )

/**
 * Takes no invocation id, unlike `enqueueWith`: the path names the item, and sending the same text
 * twice leaves the same text. The text isn't trimmed.
 */
const updateItemWith =
  (patch: typeof patchBotsByBotIdSessionsBySessionIdSteerQueueByItemId<true>) =>
  (botId: string, sessionId: string, itemId: string, text: string) =>
    answerOf(patch({ path: queueItemPath(botId, sessionId, itemId), body: { text }, throwOnError: true }))

/**
 * As in `deleteSession`, the body of the answer is dropped. A caller that shows the queue has to
 * take the item out or read the queue again.
 */
const deleteItemWith =
  (remove: typeof deleteBotsByBotIdSessionsBySessionIdSteerQueueByItemId<true>) =>
  async (botId: string, sessionId: string, itemId: string): Promise<void> => {
    await remove({ path: queueItemPath(botId, sessionId, itemId), throwOnError: true })
  }

/** Without a `beforeId` the item moves to the end. */
const reorderWith =
  (put: typeof putBotsByBotIdSessionsBySessionIdSteerQueueReorder<true>) =>
  async (botId: string, sessionId: string, itemId: string, beforeId: string): Promise<QueueItem[]> => {
    // Both ids go into the body as they are, untrimmed. With the queue `first`, `second`, moving
    // `first` before an empty id gives `second`, `first`.
    const body = { item: { item_id: itemId }, before: { item_id: beforeId } }
    const call = put({ path: queuePath(botId, sessionId), body, throwOnError: true })
    // The answer holds the queue in its new order, so a caller can replace its list instead of
    // moving the item itself. An answer without items counts as an empty queue.
    return (await answerOf(call)).items ?? []
  }

/**
 * From here on each function is bound to one queue's endpoint. The builders are typed by the steer
 * calls, so the follow-up calls fit only while both have compatible requests and answers.
 */
export const enqueueSteerQueue = enqueueWith(postBotsByBotIdSessionsBySessionIdSteerQueue)
export const enqueueFollowUpQueue = enqueueWith(postBotsByBotIdSessionsBySessionIdFollowUpQueue)
export const updateSteerQueueItem = updateItemWith(patchBotsByBotIdSessionsBySessionIdSteerQueueByItemId)
export const updateFollowUpQueueItem = updateItemWith(
  patchBotsByBotIdSessionsBySessionIdFollowUpQueueByItemId,
)
export const deleteSteerQueueItem = deleteItemWith(deleteBotsByBotIdSessionsBySessionIdSteerQueueByItemId)
export const deleteFollowUpQueueItem = deleteItemWith(
  deleteBotsByBotIdSessionsBySessionIdFollowUpQueueByItemId,
)
export const reorderSteerQueue = reorderWith(putBotsByBotIdSessionsBySessionIdSteerQueueReorder)
export const reorderFollowUpQueue = reorderWith(putBotsByBotIdSessionsBySessionIdFollowUpQueueReorder)

/**
 * Moves a waiting follow-up into the steer queue. The id is that of the follow-up item, and no
 * text is sent, since the server already holds it.
 */
export const promoteFollowUpQueueItemToSteer = (botId: string, sessionId: string, itemId: string) =>
  answerOf(
    postBotsByBotIdSessionsBySessionIdFollowUpQueueByItemIdSteer({
      path: queueItemPath(botId, sessionId, itemId),
      throwOnError: true,
    }),
  )

/**
 * Does the same as `answerOf`, but fixes the body's type: a call whose answer isn't a runtime
 * status doesn't compile. So callers can handle the results of all the agent calls below alike.
 */
const acpStatusOf = async (call: Promise<{ data: ACPRuntimeStatus }>) => (await call).data

/** Starts the agent of the session unless it runs already. */
export const ensureACPRuntime = (botId: string, sessionId: string) =>
  acpStatusOf(
    postBotsByBotIdSessionsBySessionIdAcpRuntime({ path: sessionPath(botId, sessionId), throwOnError: true }),
  )

/**
 * The model id is trimmed, whereas `setACPRuntimeMode` passes its mode id on unchanged.
 */
export const setACPRuntimeModel = (botId: string, sessionId: string, modelId: string) =>
  acpStatusOf(
    patchBotsByBotIdSessionsBySessionIdAcpRuntimeModel({
      path: sessionPath(botId, sessionId),
      body: { model_id: modelId.trim() },
      throwOnError: true,
    }),
  )

/** Sets one of the agent's own modes, which holds for as long as the agent runs. */
export const setACPRuntimeMode = (botId: string, sessionId: string, modeId: string) =>
  acpStatusOf(
    patchBotsByBotIdSessionsBySessionIdAcpRuntimeMode({
      path: sessionPath(botId, sessionId),
      body: { mode_id: modeId },
      throwOnError: true,
    }),
  )

/**
 * A blank effort is sent as an empty text and not left out, because `trim` is used here and not
 * `optional`.
 */
export const setACPRuntimeReasoning = (botId: string, sessionId: string, effort: string) =>
  acpStatusOf(
    patchBotsByBotIdSessionsBySessionIdAcpRuntimeReasoning({
      path: sessionPath(botId, sessionId),
      body: { reasoning_effort: effort.trim() },
      throwOnError: true,
    }),
  )

/** Reads what an agent offers to a conversation that does not exist yet. */
export const fetchACPAgentOptions = (
  botId: string,
  options: { agentId: string; botAgentId?: string; projectPath?: string; modelId?: string },
) =>
  acpStatusOf(
    getBotsByBotIdAcpOptions({
      path: botPath(botId),
      query: {
        acp_agent_id: options.agentId.trim(),
        bot_agent_id: optional(options.botAgentId),
        project_path: optional(options.projectPath),
        model_id: optional(options.modelId),
      },
      throwOnError: true,
    }),
  )

/** The skills that may be used in a chat. */
export async function fetchSafeSkillCatalog(botId: string): Promise<CatalogSkill[]> {
  // Without a bot the catalogue is empty and no request is made, as in `fetchSessions`.
  if (!botId.trim()) return []
  const { skills } = await answerOf(getBotsByBotIdSkillsCatalog({ path: botPath(botId), throwOnError: true }))
  // Normalize one skill at a time: in a list, the second of two with one name would be lost.
  return (skills ?? []).flatMap((skill) => normalizeRequestedSkills([skill]))
}

/**
 * Runs an action and answers with its event. An action that fails on the server's side can still
 * resolve, with a `command_error`, so callers have to look at the type and not just catch.
 */
export async function executeQuickAction(
  botId: string,
  actionId: string,
  options: QuickActionOptions = {},
): Promise<CommandEvent> {
  // Only an explicit `false` is sent for the skills; `true` and undefined both leave the field
  // out. Spreading `false` or undefined adds nothing, so `{ skillActivationAllowed: false, modeId:
  // ' ' }` gives `{ skill_activation_allowed: false }`, and `true` alone gives an empty record,
  // for which `params` is left out altogether.
  const params = {
    ...(options.skillActivationAllowed === false && { skill_activation_allowed: false }),
    ...(optional(options.modeId) && { mode_id: optional(options.modeId) }),
  }
  // No invocation id is made up here, unlike in `enqueueWith`: without one from the caller the
  // field is absent.
  const event = await answerOf(
    postBotsByBotIdQuickActionsExecute({
      path: { bot_id: required(botId, 'bot id') },
      body: {
        action_id: required(actionId, 'action id'),
        invocation_id: optional(options.invocationId),
        composer_scope: optional(options.composerScope),
        session_id: optional(options.sessionId),
        params: Object.keys(params).length > 0 ? params : undefined,
      },
      throwOnError: true,
    }),
  )
  // Guards the cast-free return below: an answer of some other type is an error here, and not a
  // surprise for the view that would show it.
  if (!isCommandEvent(event)) throw new Error('invalid quick action response')
  return event
}

const isCommandEvent = (value: unknown): value is CommandEvent =>
  isRecord(value) && ['command_result', 'command_error'].includes(trimmedText(value.type))

/**
 * An event without a type can't be told apart by a listener, so `streamBotSessionsActivityEvents`
 * skips it and reads on.
 */
const isTypedEvent = (value: unknown): value is SessionActivityEvent =>
  isRecord(value) && trimmedText(value.type) !== ''

/** Reads the stream once: resolves when that ends, for whatever reason, and rejects only when `onEvent` throws. */
export async function streamBotSessionsActivityEvents(
  botId: string,
  signal: AbortSignal,
  onEvent: (event: SessionActivityEvent) => void,
): Promise<void> {
  // Stands before the `try`, so a blank id rejects before a connection is begun.
  const path = { bot_id: required(botId, 'bot id') }
  // Abort at the end: leaving the loop early doesn't close the connection, and a page has few of them.
  const done = new AbortController()
  try {
    // Either signal ends the request: the caller's when it stops listening, `done` when this
    // function is through. A single attempt is allowed, so connecting again is left to the caller.
    const { stream } = await getBotsByBotIdSessionsEvents({
      path,
      signal: AbortSignal.any([signal, done.signal]),
      fetch: fetchSSEProblem,
      sseMaxRetryAttempts: 1,
    })
    for await (const event of stream) {
      // Passes on a copy in which a blank `session_id` is undefined, so a listener has one test
      // for an event that concerns no session. The listener isn't awaited: a promise that it
      // returns, and its rejection, go unnoticed here.
      if (isTypedEvent(event)) onEvent({ ...event, session_id: optional(event.session_id) })
    }
  } finally {
    done.abort()
  }
}
