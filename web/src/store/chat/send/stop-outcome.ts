/** Finds out what became of a message whose run ended without a reply. */
import { cloneRequestedSkills } from '../../chat-list.normalize'
import type { SessionActions } from '../sessions/session-actions'
import type { ReturnReason, UnsentInputs } from './unsent-inputs'
import { PAGE_SIZE } from '../transcript/transcript-paging'
import type { TranscriptRouting } from '../transcript/transcript-routing'
import type {
  AgentChoice,
  ChatAssistantTurn,
  ChatUserTurn,
  ChatViewTarget,
  OutgoingAttachment,
  RequestedSkill,
  SendMessageOptions,
  SendMessageResult,
  UIMessage,
  UITurn,
} from '../types'
import type { ChatViews } from '../views/views'

interface Exchange {
  botId: string
  /** The session of the send, also when it was created for it; may be empty. */
  sessionId: string
  assistantTurn: ChatAssistantTurn
  /** False after a sign-out or a change of team: the outcome no longer matters then. */
  isSameUser: () => boolean
}

/** A send that has ended, or is being stopped. */
export interface EndedSend extends Exchange {
  invocationId: string
  writtenAt: number
  /** The server has made a new chat for the message. */
  hasMadeChat: boolean
  target: ChatViewTarget
  /** Missing when skills were activated: the run shows the message then. */
  userTurn?: ChatUserTurn
  composerScope: string
  text: string
  attachments?: OutgoingAttachment[]
  requestedSkills: RequestedSkill[]
  agent?: AgentChoice
  options: SendMessageOptions
  /** The text went back in the moment of the stop. */
  isBack: boolean
}

export interface StopOutcomeDeps {
  views: Pick<ChatViews, 'refreshCurrentSession' | 'fetchSessionWindow'>
  routing: Pick<TranscriptRouting, 'removeTurnFromSession'>
  actions: Pick<SessionActions, 'cleanupFailedDeferredSession'>
  /** Whether the session holds anything else: a run, queued messages or stored turns. */
  isSessionInUse: (botId: string, sessionId: string) => Promise<boolean>
  unsentInputs: Pick<UnsentInputs, 'remember' | 'take'>
}

/**
 * Reads the history again. A message that the server dropped, as it does with one that was stopped before the reply
 * began, is taken back, and the result of the send is returned. Fails when the server can't be asked.
 */
export async function settleStoppedSend(
  deps: StopOutcomeDeps,
  send: EndedSend,
): Promise<SendMessageResult | undefined> {
  const { botId, sessionId } = send
  if (!sessionId) return undoStoppedSend(deps, send)
  await deps.views.refreshCurrentSession(botId, sessionId)
  if (await isDropped(deps, send)) return undoStoppedSend(deps, send)
  dropCopy(deps, send)
  return undefined
}

/** Whether the history lacks the exchange. */
export async function isDropped(
  { views }: Pick<StopOutcomeDeps, 'views'>,
  { botId, sessionId, assistantTurn, isSameUser }: Exchange,
): Promise<boolean> {
  if (!isSameUser() || assistantTurn.messages.some(isOutput)) return false
  // Read the history anew: the view may have been reset, so that what it shows proves nothing.
  const stored = await views.fetchSessionWindow(botId, sessionId)
  return isSameUser() && isMissing(assistantTurn, stored)
}

const isOutput = ({ type }: UIMessage) => type !== 'status' && type !== 'error'

function isMissing({ turnId, turnPosition = Infinity }: ChatAssistantTurn, stored: readonly UITurn[]) {
  // After a long absence the newest page may begin after the message.
  const isInReach = stored.length < PAGE_SIZE || (stored[0]?.turn_position ?? 0) <= turnPosition
  // Without a turn id, the server never accepted the message.
  return !turnId || (isInReach && !stored.some(({ turn_id }) => turn_id === turnId))
}

export function takeOffScreen(
  { routing }: Pick<StopOutcomeDeps, 'routing'>,
  { assistantTurn, userTurn, options }: EndedSend,
) {
  for (const turn of [assistantTurn, userTurn]) {
    if (turn) routing.removeTurnFromSession(turn)
  }
  options.onTurnAppendAborted?.()
}

/** Takes the message off the screen, and gives its text back to the composer. */
export async function undoStoppedSend(deps: StopOutcomeDeps, send: EndedSend): Promise<SendMessageResult> {
  const { botId, sessionId, composerScope } = send
  takeOffScreen(deps, send)
  // Delete the session that was created for the message, unless something else was written there since.
  const isChatUndone = send.hasMadeChat && !(await deps.isSessionInUse(botId, sessionId).catch(() => true))
  if (!send.isSameUser()) return { ok: false, stage: 'startup', error: '' }
  if (!isChatUndone) return giveBackInput(deps, send, { error: '' })
  void deps.actions.cleanupFailedDeferredSession(botId, sessionId, composerScope)
  if (send.isBack) {
    // The text is in its composer already, but the skills and the agent went with the chat.
    const { restoreRequestedSkills, restoreAgent } = restorableInput(send)
    const choices = { restoreInput: '', restoreRequestedSkills, restoreAgent }
    deps.unsentInputs.remember({ botId, sessionId: '', composerScope, ...choices, error: '' })
  }
  return giveBackInput(deps, { ...send, sessionId: '' }, { error: '' })
}

/** The result of a send that never began. Its input is kept until the composer that wrote it takes it back. */
export function giveBackInput(
  { unsentInputs }: Pick<StopOutcomeDeps, 'unsentInputs'>,
  send: EndedSend,
  reason: ReturnReason,
): SendMessageResult {
  const { invocationId: id, writtenAt, botId, sessionId, composerScope, options, isBack } = send
  const input = restorableInput(send)
  const isInputRemembered = options.restoreDraftOnFailure !== false
  if (isInputRemembered && !isBack)
    unsentInputs.remember({ id, writtenAt, botId, sessionId, composerScope, ...reason, ...input })
  return { ok: false, stage: 'startup', ...reason, ...input, composerScope, isInputRemembered }
}

/** The server has kept a stopped message, so the copy that went back to the composer is one too many. */
export function dropCopy(
  { unsentInputs }: Pick<StopOutcomeDeps, 'unsentInputs'>,
  { isBack, invocationId, options }: EndedSend,
) {
  if (!isBack) return
  unsentInputs.take(invocationId)
  options.onStoppedTooLate?.()
}

export const restorableInput = ({
  text,
  attachments,
  requestedSkills,
  agent,
}: Pick<EndedSend, 'text' | 'attachments' | 'requestedSkills' | 'agent'>) => ({
  restoreInput: text,
  restoreAttachments: attachments,
  restoreRequestedSkills: cloneRequestedSkills(requestedSkills),
  restoreAgent: agent,
})
