import { isPendingApproval } from '../../chat-list.normalize'
import { pickString, trimmedText } from '@/utils/records'
import { isRuntimeRunActive } from './run-status'
import { StreamFailureError } from '../send/send-failures'
import type { UnsentInputs } from '../send/unsent-inputs'
import type { TranscriptController } from '../transcript/transcript'
import type {
  ChatClientFrame,
  ChatViewTarget,
  ChatViewTargetInput,
  ControlAckFrame,
  OutgoingAnswer,
  RunView,
  ToolApprovalResponseFrame,
  ToolApprovalState,
  ToolCallBlock,
  UnreadSessions,
  UserInputResponseFrame,
  UserInputState,
} from '../types'
import { failureMessage } from '../messages'

export interface ChatDecisionsDeps {
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  transcriptForTarget: (target?: ChatViewTargetInput) => TranscriptController
  currentRun: (sessionId: string) => RunView | null
  ensureWebSocket: (botId: string) => boolean
  send: (botId: string, frame: ChatClientFrame) => boolean
  unsentInputs: Pick<UnsentInputs, 'keep' | 'release' | 'giveBack'>
  unread: Pick<UnreadSessions, 'markAnswered'>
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

/** Sends the user's answers to approvals and questions, and follows each until the run shows its outcome. */
export interface ChatDecisions {
  /** False when nothing was sent, so that the buttons work again. */
  respondToolApproval: (
    approval: ToolApprovalState,
    decision: 'approve' | 'reject',
    target?: ChatViewTargetInput,
    optionId?: string,
    reason?: string,
  ) => boolean
  /** False when it could not be tried, and the form keeps the answer. */
  respondUserInput: (
    userInput: UserInputState,
    payload: UserInputPayload,
    target?: ChatViewTargetInput,
  ) => boolean
  trackAbort: (controlId: string, sessionId: string, runId: string) => void
  handleControlAck: (frame: ControlAckFrame) => boolean
  /** Call it when a request leaves the window. */
  noteTransmitted: (controlId: string) => void
  /** Leave out the former run if it is not known what has happened since. */
  observeRun: (sessionId: string, run: RunView | null, former?: RunView | null) => void
  /** Takes back decisions whose socket is gone for good, since the server will not confirm them. */
  abandon: (controlIds: readonly string[]) => void
  reset: () => void
}

type DecisionFrame = ToolApprovalResponseFrame | UserInputResponseFrame

/** How one kind of decision shows in a transcript. */
interface Marks {
  show: () => void
  rollback: () => void
  expire: () => void
  /** Whether the run's tool calls show the request as settled. */
  isSettledIn: (tools: readonly ToolCallBlock[]) => boolean
}

interface PendingDecision extends Marks {
  frame: DecisionFrame
}

interface PendingAbort {
  sessionId: string
  runId: string
}

/** Errors about requests that can't be decided any more. */
const closedDecisionCodes = new Set(['tool_approval.expired', 'user_input.expired'])

/** What the user typed into the answers, as opposed to what they chose. */
const typedText = (answers: readonly OutgoingAnswer[] = []) =>
  answers
    .map((answer) => pickString(answer, 'text', 'custom_text'))
    .filter(Boolean)
    .join('\n\n')

/** The ids of what a tool call asks of the user. */
function openRequests({ approval, user_input: question }: ToolCallBlock): string[] {
  const isApprovalOpen = isPendingApproval(approval) && approval?.can_approve !== false
  const isQuestionOpen = question?.status === 'pending' && question.can_respond !== false
  return [isApprovalOpen && approval?.approval_id, isQuestionOpen && question.user_input_id]
    .map(trimmedText)
    .filter(Boolean)
}

export function createChatDecisions(deps: ChatDecisionsDeps): ChatDecisions {
  const pendingDecisions = new Map<string, PendingDecision>()
  const pendingAborts = new Map<string, PendingAbort>()

  const isPending = ({ type, decision_id }: DecisionFrame) =>
    [...pendingDecisions.values()].some(
      ({ frame }) => frame.type === type && frame.decision_id === decision_id,
    )

  /** Whether the run waits for an answer that was not given here. */
  function isAsking(run: RunView | null) {
    if (!run || !isRuntimeRunActive(run.status)) return false
    const answered = new Set([...pendingDecisions.values()].map(({ frame }) => frame.decision_id))
    return run.messages.some(
      (block) => block.type === 'tool' && openRequests(block).some((id) => !answered.has(id)),
    )
  }

  function showFailure(failure: unknown, fallback: string) {
    const message = deps.resolveErrorMessage(failure, fallback)
    if (message) deps.showError(message, failure)
  }

  /** The session and run that a decision is for; undefined when there is nothing to decide. */
  function placeOf(target: ChatViewTargetInput | undefined, decisionId: string) {
    const view = deps.normalizeTarget(target)
    const run = view.sessionId ? deps.currentRun(view.sessionId) : null
    if (!view.sessionId || !run || !decisionId) return undefined
    return {
      view,
      ids: {
        session_id: view.sessionId,
        run_id: run.run_id,
        decision_id: decisionId,
        control_id: deps.createControlId(),
      },
      // Look it up each time: the view may have been closed and opened again.
      transcript: () => deps.transcriptForTarget(view),
    }
  }

  /** Keeps what the user typed until the server has it. */
  function keepTyped({ botId, viewId }: ChatViewTarget, frame: DecisionFrame, restoreInput: string) {
    if (!restoreInput) return
    deps.unsentInputs.keep({
      id: frame.control_id,
      botId,
      sessionId: frame.session_id,
      composerScope: `${botId}:${viewId}`,
      restoreInput,
    })
  }

  function submit(botId: string, frame: DecisionFrame, marks: Marks, fallback: string): boolean {
    pendingDecisions.set(frame.control_id, { frame, ...marks })
    marks.show()
    try {
      if (deps.send(botId, frame)) return true
      throw new StreamFailureError('WebSocket is not connected', 'startup')
    } catch (failure) {
      finish(frame.control_id, { rollback: true })
      showFailure(failure, fallback)
      return false
    }
  }

  function finish(controlId: string, { rollback = false } = {}) {
    const pending = pendingDecisions.get(controlId)
    pendingDecisions.delete(controlId)
    if (rollback) pending?.rollback()
  }

  function isConnected(botId: string) {
    if (deps.ensureWebSocket(botId)) return true
    deps.showError(deps.connectionLostMessage(), undefined)
    return false
  }

  return {
    respondToolApproval(approval, decision, target, optionId, reason) {
      const id = trimmedText(approval.approval_id)
      const place = placeOf(target, id)
      if (!place || !isPendingApproval(approval) || approval.can_approve === false) return false
      const { view, ids, transcript } = place
      const frame: ToolApprovalResponseFrame = {
        type: 'tool_approval_response',
        ...ids,
        decision,
        ...(optionId && { option_id: optionId }),
        ...(trimmedText(reason) && { reason: trimmedText(reason) }),
      }
      if (isPending(frame) || !isConnected(view.botId)) return false
      const before = transcript().snapshotToolApprovalStates(id)
      const status = decision === 'approve' ? 'approved' : 'rejected'
      const marks: Marks = {
        show: () => transcript().markToolApprovalDecision(id, status),
        rollback: () => transcript().restoreToolApprovalStates(before),
        expire: () => transcript().markToolApprovalDecision(id, 'expired'),
        isSettledIn: (tools) =>
          tools.some(
            ({ approval: known }) =>
              trimmedText(known?.approval_id) === id &&
              (!isPendingApproval(known) || known?.can_approve === false),
          ),
      }
      keepTyped(view, frame, trimmedText(reason))
      const isSent = submit(view.botId, frame, marks, failureMessage('approvalNotSent'))
      // The card is still there, with the reason in it.
      if (!isSent) deps.unsentInputs.release(ids.control_id)
      return isSent
    },

    respondUserInput(userInput, { answers, canceled, reason }, target) {
      const id = trimmedText(userInput.user_input_id)
      const place = placeOf(target, id)
      if (!place || userInput.status !== 'pending' || userInput.can_respond === false) return false
      const { view, ids, transcript } = place
      const frame: UserInputResponseFrame = {
        type: 'user_input_response',
        ...ids,
        ...(!canceled && answers && { answers }),
        canceled: canceled === true,
        ...(reason && { reason }),
      }
      if (isPending(frame) || !isConnected(view.botId)) return false
      const before = transcript().snapshotUserInputStates(id)
      const status = canceled ? 'canceled' : 'submitted'
      const marks: Marks = {
        show: () => transcript().markUserInputDecision(id, status, answers),
        rollback: () => transcript().restoreUserInputStates(before),
        expire: () => transcript().markUserInputDecision(id, 'expired'),
        isSettledIn: (tools) =>
          tools.some(
            ({ user_input: known }) =>
              trimmedText(known?.user_input_id) === id && known?.status !== 'pending',
          ),
      }
      keepTyped(view, frame, typedText(frame.answers))
      if (!submit(view.botId, frame, marks, failureMessage('answerNotSent')))
        deps.unsentInputs.giveBack(ids.control_id)
      return true
    },

    trackAbort(controlId, sessionId, runId) {
      pendingAborts.set(controlId, { sessionId, runId })
    },

    handleControlAck(ack) {
      const { control_id: id = '', code = '' } = ack
      if (ack.applied) deps.unsentInputs.release(id)
      else deps.unsentInputs.giveBack(id, { error: '' })
      const isFor = (sessionId: string, runId: string) => ack.session_id === sessionId && ack.run_id === runId

      const abort = pendingAborts.get(id)
      if (abort) {
        if (ack.control !== 'abort' || !isFor(abort.sessionId, abort.runId)) return false
        pendingAborts.delete(id)
        if (ack.applied === false && code) showFailure(ack, failureMessage('notApplied'))
        return true
      }

      const decision = pendingDecisions.get(id)
      // The run has shown somebody else's answer already.
      if (!decision && closedDecisionCodes.has(code)) showFailure(ack, failureMessage('notApplied'))
      if (!decision || decision.frame.type !== ack.control) return false
      if (!isFor(decision.frame.session_id, decision.frame.run_id)) return false
      // Keep an applied decision until the run shows it: an update under way may still call the request pending.
      if (ack.applied) return true
      const isClosed = closedDecisionCodes.has(code)
      finish(id, { rollback: !isClosed })
      if (isClosed) decision.expire()
      showFailure(ack, failureMessage('notApplied'))
      return true
    },

    noteTransmitted(controlId) {
      const sessionId = pendingDecisions.get(controlId)?.frame.session_id
      if (sessionId && !isAsking(deps.currentRun(sessionId))) deps.unread.markAnswered(sessionId)
    },

    observeRun(sessionId, run, former) {
      for (const [controlId, { frame, show, isSettledIn }] of pendingDecisions) {
        if (frame.session_id !== sessionId) continue
        const isOver = run?.run_id !== frame.run_id || !isRuntimeRunActive(run.status)
        if (isOver || isSettledIn(run.messages.filter((block) => block.type === 'tool'))) finish(controlId)
        else show()
      }
      // Others answer too, and a run can end with its question.
      if (!isAsking(run) && (former === undefined || isAsking(former))) {
        deps.unread.markAnswered(sessionId, run?.updated_at)
      }
    },

    abandon(controlIds) {
      for (const id of controlIds) {
        pendingAborts.delete(id)
        finish(id, { rollback: true })
        deps.unsentInputs.giveBack(id)
      }
    },

    reset() {
      pendingDecisions.clear()
      pendingAborts.clear()
    },
  }
}
