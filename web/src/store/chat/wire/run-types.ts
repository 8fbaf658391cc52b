/** The live run of a session: what the server sends of it, and the turns it adds to the transcript. */
import type { UIMessage, UITurn } from './turn-types'

/** An input that the steer queue put into a run while it ran. */
export interface SteerTurn {
  item_id: string
  /** The id of the durable turn, once the server has created one. */
  turn_id?: string
  turn_position?: number
  /** "applied" once it is part of the run. */
  status?: string
  /** The id of the last block that was written before the steer. */
  after_message_id?: number
  timestamp?: string
  text?: string
}

/** What a retry or an edit replaces. */
export interface RunOperation {
  replace_from_message_id?: string
  replacement_user_turn?: UITurn
}

/** An earlier reply that the run continues. */
export interface ResumeTurn {
  turn_id?: string
  turn_position?: number
  messages?: readonly UIMessage[]
  timestamp?: string
}

export interface RunView {
  run_id: string
  invocation_id?: string
  turn_id?: string
  turn_position?: number
  /** "admitting", "running", "waiting_decision", "aborting", "finishing"; any other one means that it ended. */
  status: string
  /** The run only changes settings of the session, and adds no turns. */
  configuration_only?: boolean
  messages: readonly UIMessage[]
  user_turns?: readonly UITurn[]
  request_user_turn?: UITurn
  steer_turns?: readonly SteerTurn[]
  operation?: RunOperation
  resume_turn?: ResumeTurn
  started_at?: string
  updated_at?: string
  error_code?: string | null
  request_id?: string | null
  trace_id?: string | null
  owner_lease_expires_at?: string | null
  retry?: Record<string, unknown>
}

export interface RunPatch {
  run_id?: string
  status?: string
  error_code?: string | null
  request_id?: string | null
  trace_id?: string | null
  updated_at?: string
  owner_lease_expires_at?: string | null
  retry?: Record<string, unknown>
  /** Wins over `retry`. */
  clear_retry?: boolean
}

export interface MessageAppend {
  id: number
  type: 'text' | 'reasoning'
  content: string
}

export interface ProgressAppend {
  id: number
  input?: Record<string, unknown>
  progress: unknown
}

/** One change of a run; its fields apply in this order. */
export interface RuntimeDelta {
  current_run_view?: RunView
  run?: RunPatch
  reset_messages?: boolean
  user_turn_upserts?: readonly UITurn[]
  steer_turn_upserts?: readonly SteerTurn[]
  steer_turn_removals?: readonly string[]
  message_appends?: readonly MessageAppend[]
  progress_appends?: readonly ProgressAppend[]
  message_upserts?: readonly UIMessage[]
}

/** A turn of a run: its id is the render id, and its turn id is always there, if only empty. */
export interface RuntimeTurn extends UITurn {
  id: string
  turn_id: string
  role: 'user' | 'assistant'
}

/** The turns that one run adds to the transcript, in its order. An unchanged turn keeps its identity. */
export interface RuntimeTranscript {
  runId: string
  turnId: string
  turnPosition?: number
  invocationId: string
  continuation: boolean
  steerTurnIds: readonly string[]
  status: string | null
  operation: RunOperation | null
  turns: readonly RuntimeTurn[]
  streaming: boolean
}

/** What the client knows of one session's run. Read-only: the next change makes a new one. */
export interface RuntimeProjection {
  botId: string
  sessionId: string
  epoch: string
  seq: number
  currentRunView: RunView | null
  transcript: RuntimeTranscript
}
