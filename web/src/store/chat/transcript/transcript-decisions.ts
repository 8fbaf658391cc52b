/*
 * Marks tool calls in a transcript as decided, and can put their earlier state back. Marking and
 * restoring go through one helper, which takes a test that picks calls by id and a function that
 * returns the fields to replace. A caller takes the snapshot before it marks, since a snapshot
 * holds whatever state the calls have at that moment. Submitted answers are turned into their
 * display form on the way, with the texts and options of the question that the call holds.
 */
import { cloneToolApprovalState, cloneUserInputState } from '../../chat-list.normalize'
import { trimmedText } from '@/utils/records'
import type {
  ChatMessage,
  OutgoingAnswer,
  ToolApprovalState,
  ToolCallBlock,
  UserInputAnswer,
  UserInputState,
} from '../types'

export interface ApprovalSnapshot {
  toolCallId: string
  approval: ToolApprovalState
}

export interface UserInputSnapshot {
  toolCallId: string
  userInput: UserInputState
}

/** Shows an answer to an approval or a question at once, and takes it back when the server refuses it. */
export interface TranscriptDecisions {
  snapshotToolApprovalStates: (approvalId: string) => ApprovalSnapshot[]
  restoreToolApprovalStates: (snapshots: readonly ApprovalSnapshot[]) => void
  markToolApprovalDecision: (approvalId: string, status: string) => void
  snapshotUserInputStates: (userInputId: string) => UserInputSnapshot[]
  restoreUserInputStates: (snapshots: readonly UserInputSnapshot[]) => void
  markUserInputDecision: (userInputId: string, status: string, answers?: readonly OutgoingAnswer[]) => void
}

type Test = (tool: ToolCallBlock) => boolean

/**
 * Ids are compared without surrounding spaces. A blank id picks no call, and a call that matches
 * has an approval, which the non-null assertions further down rely on.
 */
const asksApproval =
  (id: string): Test =>
  ({ approval }) =>
    id.trim() !== '' && trimmedText(approval?.approval_id) === id.trim()

const asksQuestion =
  (id: string): Test =>
  ({ userInput }) =>
    id.trim() !== '' && trimmedText(userInput?.user_input_id) === id.trim()

/**
 * A call without an id counts as '' in the snapshot and in the comparison alike, so restoring
 * still finds it.
 */
const callId = ({ toolCallId = '' }: ToolCallBlock) => toolCallId

/**
 * Reads the passed array anew at each call, so it must be the array that the transcript goes on
 * using.
 */
export function createTranscriptDecisions(turns: readonly ChatMessage[]): TranscriptDecisions {
  const toolsOf = (turn: ChatMessage) =>
    turn.role === 'assistant' ? turn.messages.filter((block) => block.type === 'tool') : []
  const tools = (isMeant: Test) => turns.flatMap((turn) => toolsOf(turn).filter(isMeant))

  /**
   * Changes the tool calls that `isMeant` picks. It leaves out those that are marked already, so that they aren't drawn
   * again: a waiting run is marked at each of its changes.
   */
  function change(isMeant: Test, fieldsOf: (tool: ToolCallBlock) => Partial<ToolCallBlock>) {
    for (const turn of turns) {
      if (turn.role !== 'assistant' || !toolsOf(turn).some(isMeant)) continue
      // Assigns a new array to the same turn object and copies the picked blocks; the others stay
      // the same objects.
      turn.messages = turn.messages.map((block) =>
        block.type === 'tool' && isMeant(block) ? { ...block, ...fieldsOf(block) } : block,
      )
    }
  }

  return {
    snapshotToolApprovalStates: (id) =>
      tools(asksApproval(id)).map((tool) => ({
        toolCallId: callId(tool),
        approval: cloneToolApprovalState(tool.approval!),
      })),

    restoreToolApprovalStates(snapshots) {
      for (const { toolCallId, approval } of snapshots) {
        // Both ids must fit: a call that asks for another approval by now keeps its state.
        const isMeant = asksApproval(approval.approval_id)
        change(
          (tool) => isMeant(tool) && callId(tool) === toolCallId,
          () => ({ approval: cloneToolApprovalState(approval) }),
        )
      }
    },

    markToolApprovalDecision(id, status) {
      const isMeant = asksApproval(id)
      // Derived from the status, so marking with 'pending' opens the approval again.
      const can_approve = status === 'pending'
      change(
        (tool) =>
          isMeant(tool) && (tool.approval?.status !== status || tool.approval.can_approve !== can_approve),
        ({ approval }) => ({ approval: { ...approval!, status, can_approve } }),
      )
    },

    snapshotUserInputStates: (id) =>
      tools(asksQuestion(id)).map((tool) => ({
        toolCallId: callId(tool),
        userInput: cloneUserInputState(tool.userInput!),
      })),

    restoreUserInputStates(snapshots) {
      for (const { toolCallId, userInput } of snapshots) {
        const isMeant = asksQuestion(userInput.user_input_id)
        change(
          (tool) => isMeant(tool) && callId(tool) === toolCallId,
          () => ({ userInput: cloneUserInputState(userInput) }),
        )
      }
    },

    markUserInputDecision(id, status, submitted) {
      const isMeant = asksQuestion(id)
      // A question that has this status already and can't be responded to is skipped, even if
      // other answers are passed.
      change(
        (tool) =>
          isMeant(tool) && (tool.userInput?.status !== status || tool.userInput.can_respond !== false),
        ({ userInput }) => {
          // Answers of an earlier mark go, so a question that went from submitted to expired shows
          // none.
          const { answers: _, ...asked } = userInput!
          // False for any other status, and spreading false adds nothing.
          const answers = status === 'submitted' && { answers: projectSubmittedAnswers(asked, submitted) }
          return { userInput: { ...asked, status, can_respond: false, ...answers } }
        },
      )
    },
  }
}

/** The answers as they are shown: with the texts of the questions and options. */
export function projectSubmittedAnswers(
  userInput: UserInputState,
  submitted: readonly OutgoingAnswer[] | undefined,
): UserInputAnswer[] {
  // Without questions the map is empty, and an answer then shows its question id as the text.
  const questions = new Map(userInput.questions?.map((question) => [question.id, question]))
  return (submitted ?? []).flatMap((answer) => {
    const question_id = trimmedText(answer.question_id)
    if (!question_id) return []
    const question = questions.get(question_id)
    const { option_ids = [], custom_text, text, skipped }: AnswerFields = answer
    const selected = option_ids
      .map(trimmedText)
      .filter(Boolean)
      .map((id) => {
        const option = question?.options?.find((each) => each.id === id)
        // An option that the question doesn't list keeps its place and is labelled with its id.
        return { id, label: option?.label ?? id, ...(option?.label_key && { label_key: option.label_key }) }
      })
    return {
      question_id,
      question: question?.text ?? question_id,
      ...(selected.length > 0 && { selected }),
      ...(trimmedText(custom_text) && { custom_text: trimmedText(custom_text) }),
      ...(trimmedText(text) && { text: trimmedText(text) }),
      ...(skipped && { skipped }),
    }
  })
}

interface AnswerFields {
  option_ids?: string[]
  custom_text?: string
  text?: string
  skipped?: boolean
}
