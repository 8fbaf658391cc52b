/** What the client knows of a session's live run, and how each frame changes it. */
import { applyRunPatch, cloneRunView, userTurnsForRun } from './run-patch'
import { EMPTY_TRANSCRIPT, provisionalSteerTurnId, transcriptForRun } from './run-transcript'
import type { RuntimeDeltaFrame, RuntimeProjection, RuntimeSnapshotFrame, RunView } from '../types'

/** Whether the turn belongs to the run: as its reply, a user's turn or a steer. */
export function runOwnsTurn(run: RunView | null | undefined, turnId: string): boolean {
  if (!run || !turnId) return false
  const isOwn = (turn: { turn_id?: string } | undefined) => turn?.turn_id === turnId
  return (
    isOwn(run) ||
    isOwn(run.resume_turn) ||
    userTurnsForRun(run).some(isOwn) ||
    (run.steer_turns ?? []).some((steer) => isOwn(steer) || provisionalSteerTurnId(steer) === turnId)
  )
}

export const createEmptyRuntimeProjection = (sessionId = ''): RuntimeProjection => ({
  botId: '',
  sessionId,
  epoch: '',
  seq: 0,
  currentRunView: null,
  transcript: EMPTY_TRANSCRIPT,
})

/** Applies a frame to the state. The runtime client has checked that the frame continues it. */
export function reduceRuntimeProjection(
  state: RuntimeProjection,
  frame: RuntimeSnapshotFrame | RuntimeDeltaFrame,
): RuntimeProjection {
  const { session_id: sessionId, epoch, seq } = frame
  if (frame.type === 'runtime_delta') {
    const run = applyRunPatch(state.currentRunView, frame.delta)
    return projectionOf({ ...state, sessionId, epoch, seq }, run)
  }
  const run = frame.snapshot.current_run_view
  const { transcript } = state
  return projectionOf(
    { botId: frame.snapshot.bot_id, sessionId, epoch, seq, transcript },
    run ? cloneRunView(run) : null,
  )
}

/** The projection with another run; turns that look the same as before stay the same objects. */
export const projectionOf = (
  state: Omit<RuntimeProjection, 'currentRunView'>,
  run: RunView | null,
): RuntimeProjection => ({
  ...state,
  currentRunView: run,
  transcript: transcriptForRun(run, state.transcript),
})
