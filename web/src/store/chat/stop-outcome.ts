import { notBuiltYet } from './not-built-yet'
import type { SendMessageOptions } from './send'
import type { SessionActions } from './session-actions'
import type { StartupSendFailures } from './startup-send-failures'
import type { TranscriptController } from './transcript'
import type {
  ChatAssistantTurn,
  ChatMessage,
  ChatSelection,
  ChatUserTurn,
  ChatViewTarget,
  ChatViewTargetInput,
  OutgoingAttachment,
  RequestedSkill,
  SendMessageResult,
  UnreadSessions,
} from './types'

export interface StoppedSend {
  botId: string
  /** The send's, or the one that was made for it; may be empty. */
  sessionId: string
  revealedFirstSend: boolean
  target: ChatViewTarget
  assistantTurn?: ChatAssistantTurn
  userTurn?: ChatUserTurn
  composerScope: string
  text: string
  attachments?: OutgoingAttachment[]
  requestedSkills: RequestedSkill[]
  options: SendMessageOptions
}

export interface StopOutcomeDeps extends Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>> {
  transcriptForTarget: (target?: ChatViewTargetInput) => TranscriptController
  refreshCurrentSession: (botId?: string, sessionId?: string) => Promise<void>
  isSessionStreaming: (botId: string, sessionId: string) => boolean
  removeTurnFromSession: (botId: string, sessionId: string, turn: ChatMessage) => void
  cleanupFailedDeferredSession: SessionActions['cleanupFailedDeferredSession']
  rememberStartupSendFailure: StartupSendFailures['remember']
  unread: UnreadSessions
}

/** Finds out whether the server kept a stopped message; if not, undoes the send and answers its result. */
export function settleStoppedSend(
  deps: StopOutcomeDeps,
  send: StoppedSend,
): Promise<SendMessageResult | undefined> {
  return notBuiltYet('settleStoppedSend', deps, send)
}
