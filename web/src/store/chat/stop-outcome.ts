/** What became of a message whose run is over, and whose reply said nothing. */
import { cloneRequestedSkills } from '../chat-list.normalize'
import type { SendMessageOptions } from './send'
import type { SessionActions } from './session-actions'
import type { StartupSendFailures } from './startup-send-failures'
import { PAGE_SIZE } from './transcript-paging'
import type {
  ChatAssistantTurn,
  ChatMessage,
  ChatUserTurn,
  ChatViewTarget,
  OutgoingAttachment,
  RequestedSkill,
  SendMessageResult,
  UIMessage,
  UITurn,
  UnreadSessions,
} from './types'

export interface StoppedSend {
  invocationId: string
  botId: string
  /** The send's, or the one that was made for it; may be empty. */
  sessionId: string
  revealedFirstSend: boolean
  target: ChatViewTarget
  assistantTurn: ChatAssistantTurn
  /** None when skills were activated: the run shows the message then. */
  userTurn?: ChatUserTurn
  composerScope: string
  text: string
  attachments?: OutgoingAttachment[]
  requestedSkills: RequestedSkill[]
  options: SendMessageOptions
  /** False after a sign-out or a change of team: whatever is found out then is of no use to anybody. */
  isSameUser: () => boolean
}

export interface StopOutcomeDeps {
  refreshCurrentSession: (botId?: string, sessionId?: string) => Promise<void>
  fetchSessionWindow: (botId: string, sessionId: string) => Promise<UITurn[]>
  removeTurnFromSession: (botId: string, sessionId: string, turn: ChatMessage) => void
  cleanupFailedDeferredSession: SessionActions['cleanupFailedDeferredSession']
  rememberStartupSendFailure: StartupSendFailures['remember']
  unread: UnreadSessions
}

/**
 * Reads the history again. A message that the server dropped, as it does with one that was stopped before the reply
 * began, is taken back; the answer is then the send's result. Fails when the server can't be asked.
 */
export async function settleStoppedSend(
  deps: StopOutcomeDeps,
  send: StoppedSend,
): Promise<SendMessageResult | undefined> {
  const { botId, sessionId, assistantTurn } = send
  if (!sessionId) return undoStoppedSend(deps, send)
  await deps.refreshCurrentSession(botId, sessionId)
  if (!send.isSameUser() || assistantTurn.messages.some(isOutput)) return undefined
  // The view may have started over, so what it shows proves nothing.
  const stored = await deps.fetchSessionWindow(botId, sessionId)
  if (!send.isSameUser() || !isMissing(assistantTurn, stored)) return undefined
  return undoStoppedSend(deps, { ...send, revealedFirstSend: send.revealedFirstSend && stored.length === 0 })
}

const isOutput = ({ type }: UIMessage) => type !== 'status' && type !== 'error'

function isMissing({ turnId, turnPosition = Infinity }: ChatAssistantTurn, stored: readonly UITurn[]) {
  // After a long absence the newest page may begin after the message.
  const isInReach = stored.length < PAGE_SIZE || (stored[0]?.turn_position ?? 0) <= turnPosition
  return isInReach && !stored.some(({ turn_id, role }) => (turnId ? turn_id === turnId : role === 'user'))
}

/** Takes the message off the screen, and gives its text back to the composer. */
export async function undoStoppedSend(deps: StopOutcomeDeps, send: StoppedSend): Promise<SendMessageResult> {
  const { botId, sessionId, assistantTurn, userTurn, composerScope, options, revealedFirstSend } = send
  for (const turn of [assistantTurn, userTurn]) {
    if (turn) deps.removeTurnFromSession(botId, sessionId, turn)
  }
  if (revealedFirstSend && sessionId) {
    deps.unread.remove(sessionId)
    await deps.cleanupFailedDeferredSession(botId, sessionId, composerScope)
  }
  options.onTurnAppendAborted?.()
  return giveBackInput(deps, send, { error: '' }, revealedFirstSend ? '' : sessionId)
}

type Described = Pick<SendMessageResult, 'error' | 'errorCode' | 'requestId' | 'traceId'>

/** The result of a send that never began; its input waits until the composer that wrote it is there to take it. */
export function giveBackInput(
  { rememberStartupSendFailure }: Pick<StopOutcomeDeps, 'rememberStartupSendFailure'>,
  send: Pick<StoppedSend, 'botId' | 'composerScope' | 'text' | 'attachments' | 'requestedSkills' | 'options'>,
  failure: Described,
  sessionId: string,
): SendMessageResult {
  const { botId, composerScope, options } = send
  const input = restorableInput(send)
  const isInputRemembered = options.restoreDraftOnFailure !== false
  if (isInputRemembered) {
    const { error = '', ...details } = failure
    rememberStartupSendFailure({ botId, sessionId, composerScope, error, ...details, ...input })
  }
  return { ok: false, stage: 'startup', ...failure, ...input, composerScope, isInputRemembered }
}

export const restorableInput = ({
  text,
  attachments,
  requestedSkills,
}: Pick<StoppedSend, 'text' | 'attachments' | 'requestedSkills'>) => ({
  restoreInput: text,
  restoreAttachments: attachments,
  restoreRequestedSkills: cloneRequestedSkills(requestedSkills),
})
