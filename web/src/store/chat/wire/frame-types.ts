/** The JSON frames of a bot's chat socket. */
import type { CommandErrorEvent, CommandResultEvent } from '@tavro/sdk'
import type { RunView, RuntimeDelta } from './run-types'

/** A file to send: the whole of it, as a data URL. */
export interface OutgoingAttachment {
  type: 'image' | 'file'
  base64: string
  mime: string
  name: string
}

export type OutgoingAnswer =
  | { question_id: string; text: string }
  | { question_id: string; option_ids?: string[]; custom_text?: string }
  | { question_id: string; skipped: true }

interface ModelChoice {
  model_id?: string
  reasoning_effort?: string
  workspace_target_id?: string
}

export interface MessageFrame extends ModelChoice {
  type: 'message'
  invocation_id: string
  composer_scope: string
  text: string
  /** Without it the server creates a session for this message. */
  session_id?: string
  workdir_id?: string
  attachments?: OutgoingAttachment[]
  requested_skills?: { name: string }[]
}

export interface RetryMessageFrame extends ModelChoice {
  type: 'retry_message'
  invocation_id: string
  session_id: string
  turn_id: string
}

export interface EditMessageFrame extends ModelChoice {
  type: 'edit_message'
  invocation_id: string
  session_id: string
  turn_id: string
  text: string
}

export interface AbortFrame {
  type: 'abort'
  run_id: string
  session_id: string
  control_id: string
}

export interface ToolApprovalResponseFrame {
  type: 'tool_approval_response'
  session_id: string
  run_id: string
  decision_id: string
  control_id: string
  decision: 'approve' | 'reject'
  option_id?: string
  reason?: string
}

export interface UserInputResponseFrame {
  type: 'user_input_response'
  session_id: string
  run_id: string
  decision_id: string
  control_id: string
  answers?: OutgoingAnswer[]
  canceled: boolean
  reason?: string
}

export interface RuntimeSubscribeFrame {
  type: 'runtime_subscribe'
  session_id: string
  /** The last state that was applied here. */
  cursor?: { epoch: string; seq: number }
}

export interface RuntimeUnsubscribeFrame {
  type: 'runtime_unsubscribe'
  session_id: string
}

export type ChatClientFrame =
  | MessageFrame
  | RetryMessageFrame
  | EditMessageFrame
  | AbortFrame
  | ToolApprovalResponseFrame
  | UserInputResponseFrame
  | RuntimeSubscribeFrame
  | RuntimeUnsubscribeFrame

interface FailureFields {
  args?: Record<string, unknown>
  request_id?: string
  trace_id?: string
}

export interface RunAcceptedFrame {
  type: 'run_accepted'
  invocation_id?: string
  run_id?: string
  /** Missing when the request has failed. */
  turn_id?: string
  turn_position?: number
  session_id?: string
}

export interface RunRejectedFrame extends FailureFields {
  type: 'run_rejected'
  invocation_id?: string
  code?: string
  fault?: string
}

export interface ErrorFrame extends FailureFields {
  type: 'error'
  code?: string
  invocation_id?: string
  run_id?: string
  session_id?: string
  fault?: string
}

export interface SessionCreatedFrame {
  type: 'session_created'
  invocation_id?: string
  session_id?: string
  workdir_id?: string
}

export interface ModelPreferenceSettledFrame {
  type: 'model_preference_settled'
  invocation_id?: string
  run_id?: string
  session_id?: string
}

export interface ControlAckFrame extends FailureFields {
  type: 'control_ack'
  control_id?: string
  control?: 'abort' | 'tool_approval_response' | 'user_input_response'
  session_id?: string
  run_id?: string
  applied?: boolean
  code?: string
}

export interface RuntimeSnapshotFrame {
  type: 'runtime_snapshot'
  session_id: string
  epoch: string
  seq: number
  snapshot: { bot_id: string; current_run_view: RunView | null }
}

export interface RuntimeDeltaFrame {
  type: 'runtime_delta'
  session_id: string
  epoch: string
  seq: number
  delta: RuntimeDelta
}

export interface RuntimeDroppedFrame {
  type: 'runtime_dropped'
  session_id: string
}

export type RuntimeFrame = RuntimeSnapshotFrame | RuntimeDeltaFrame | RuntimeDroppedFrame

/** Every frame but those of a followed run. */
export type ChatEventFrame =
  | RunAcceptedFrame
  | RunRejectedFrame
  | ErrorFrame
  | SessionCreatedFrame
  | ModelPreferenceSettledFrame
  | CommandResultEvent
  | CommandErrorEvent
  | ControlAckFrame

export type ChatServerFrame = ChatEventFrame | RuntimeFrame

/** Requests that get no answer any more, since their socket is gone for good. */
export interface UnacknowledgedRequests {
  /** Ids of messages, retries and edits. */
  invocationIds: string[]
  /** Ids of stops, approvals and answers. */
  controlIds: string[]
  /** Ids of either list whose request never left the window. */
  untransmittedIds: string[]
}
