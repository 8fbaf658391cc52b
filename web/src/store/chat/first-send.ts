import { notBuiltYet } from './not-built-yet'
import type { ChatViewTarget } from './types'

/** The first message of a new chat, from its sending until the server confirmed it. */
export interface FirstSendEntry {
  readonly key: string
  readonly invocationId: string
  accepted: boolean
  readonly requestedWorkdirId: string
  sessionId: string
  workdirId: string
  /** The socket closed before the reveal, so the message goes out again. */
  resent: boolean
  revealed: boolean
}

type ViewOfBot = Pick<ChatViewTarget, 'botId' | 'viewId'>

export interface FirstSendTracker {
  begin: (target: ViewOfBot, invocationId: string, requestedWorkdirId: string, onReveal: () => void) => void
  accept: (invocationId: string) => void
  admit: (invocationId: string, sessionId: string, workdirId?: string) => void
  markResent: (invocationId: string) => void
  /** Shows the held turns, once; false when there is nothing to show. */
  reveal: (invocationId: string) => boolean
  isRevealed: (invocationId: string) => boolean
  isAwaitingConfirmation: (invocationId: string) => boolean
  isResent: (invocationId: string) => boolean
  awaitingConfirmationIds: () => string[]
  isSessionTentative: (sessionId: string) => boolean
  requestedWorkdirFor: (invocationId: string) => string
  entryForInvocation: (invocationId: string) => FirstSendEntry | undefined
  finish: (invocationId: string) => void
  entryFor: (target: ViewOfBot) => FirstSendEntry | undefined
  reset: () => void
}

export function createFirstSendTracker(): FirstSendTracker {
  return notBuiltYet('createFirstSendTracker')
}
