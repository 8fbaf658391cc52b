import { notBuiltYet } from './not-built-yet'
import type { TranscriptController } from './transcript'
import type {
  ChatClientFrame,
  ChatViewTarget,
  ChatViewTargetInput,
  ControlAckFrame,
  OutgoingAnswer,
  RunView,
  ToolApprovalState,
  UserInputState,
} from './types'

export interface ChatDecisionsDeps {
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  transcriptForTarget: (target?: ChatViewTargetInput) => TranscriptController
  currentRun: (sessionId: string) => RunView | null
  ensureWebSocket: (botId: string) => boolean
  send: (botId: string, frame: ChatClientFrame) => boolean
  createControlId: () => string
  connectionLostMessage: () => string
  resolveErrorMessage: (failure: unknown, fallback: string) => string
  showError: (message: string, failure: unknown) => void
}

export interface UserInputPayload {
  answers?: OutgoingAnswer[]
  canceled?: boolean
  reason?: string
}

/** Sends the person's answers to approvals and questions, and follows each until the run shows its outcome. */
export interface ChatDecisions {
  /** False when nothing was sent, so that the buttons work again. */
  respondToolApproval: (
    approval: ToolApprovalState,
    decision: 'approve' | 'reject',
    target?: ChatViewTargetInput,
    optionId?: string,
    reason?: string,
  ) => boolean
  respondUserInput: (
    userInput: UserInputState,
    payload: UserInputPayload,
    target?: ChatViewTargetInput,
  ) => void
  trackAbort: (controlId: string, sessionId: string, runId: string) => void
  handleControlAck: (frame: ControlAckFrame) => boolean
  observeRun: (sessionId: string, run: RunView | null) => void
  /** Their socket is gone for good: what was decided is taken back, since nobody will confirm it. */
  abandon: (controlIds: readonly string[]) => void
  reset: () => void
}

export function createChatDecisions(deps: ChatDecisionsDeps): ChatDecisions {
  return notBuiltYet('createChatDecisions', deps)
}
