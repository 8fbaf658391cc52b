/*
 * Types the marking of a decision in a transcript, once for approvals and once for user input.
 * Each side pairs a mark with a snapshot and a restore; the snapshot has to be taken before the
 * mark to hold the earlier state.
 */
import { notBuiltYet } from './not-built-yet'
import type {
  ChatAssistantTurn,
  ChatMessage,
  OutgoingAnswer,
  ToolApprovalState,
  UserInputAnswer,
  UserInputState,
} from './types'

/**
 * The tool call id travels with the state, so a restore needs no approval id.
 */
export interface ApprovalSnapshot {
  toolCallId: string
  approval: ToolApprovalState
}

export interface UserInputSnapshot {
  toolCallId: string
  userInput: UserInputState
}

/** Shows an answer to an approval or a question at once, and takes it back when it did not hold. */
export interface TranscriptDecisions {
  /**
   * An array, so an id that matches nothing can be answered with an empty one.
   */
  snapshotToolApprovalStates: (approvalId: string) => ApprovalSnapshot[]
  restoreToolApprovalStates: (snapshots: readonly ApprovalSnapshot[]) => void
  markToolApprovalDecision: (approvalId: string, status: string) => void
  assistantTurnForApproval: (approvalId: string) => ChatAssistantTurn | undefined
  snapshotUserInputStates: (userInputId: string) => UserInputSnapshot[]
  restoreUserInputStates: (snapshots: readonly UserInputSnapshot[]) => void
  /**
   * The answers are optional, as a status can be marked without them.
   */
  markUserInputDecision: (userInputId: string, status: string, answers?: readonly OutgoingAnswer[]) => void
  assistantTurnForUserInput: (userInputId: string) => ChatAssistantTurn | undefined
}

export function createTranscriptDecisions(messages: ChatMessage[]): TranscriptDecisions {
  return notBuiltYet('createTranscriptDecisions', messages)
}

export function projectSubmittedAnswers(
  userInput: UserInputState,
  submitted: readonly OutgoingAnswer[] | undefined,
): UserInputAnswer[] {
  return notBuiltYet('projectSubmittedAnswers', userInput, submitted)
}
