import type { ComputedRef, Ref } from 'vue'
import { notBuiltYet } from './not-built-yet'
import type {
  ChatSelection,
  ChatViewTarget,
  ChatViewTargetInput,
  OutgoingAttachment,
  RequestedSkill,
} from './types'

/** The input of a send that failed before its run began, kept until its composer takes it back. */
export interface StartupSendFailure {
  id: string
  botId: string
  /** Empty for the first message of a new chat. */
  sessionId: string
  composerScope: string
  /** Empty for a stopped send, which is no failure to the person. */
  error: string
  errorCode?: string
  requestId?: string
  traceId?: string
  restoreInput: string
  restoreAttachments?: OutgoingAttachment[]
  restoreRequestedSkills?: RequestedSkill[]
}

export interface StartupSendFailuresDeps extends Readonly<Pick<ChatSelection, 'currentBotId'>> {
  focusedViewId: Readonly<Ref<string>>
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
}

export interface StartupSendFailures {
  remember: (failure: Omit<StartupSendFailure, 'id'>) => void
  failureFor: (target?: ChatViewTargetInput, composerScope?: string) => StartupSendFailure | undefined
  readonly activeFailure: ComputedRef<StartupSendFailure | undefined>
  clear: (id?: string) => void
  reset: () => void
}

export function createStartupSendFailures(deps: StartupSendFailuresDeps): StartupSendFailures {
  return notBuiltYet('createStartupSendFailures', deps)
}
