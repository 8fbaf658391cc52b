/** Reads the live run of a session. Nothing here changes what it is given. */
import { notBuiltYet } from './not-built-yet'
import type {
  RuntimeDelta,
  RuntimeDeltaFrame,
  RuntimeProjection,
  RuntimeSnapshotFrame,
  RuntimeTranscript,
  RunView,
  UIMessage,
  UITurn,
} from './types'

/**
 * Throws for every argument, null and undefined included, as do the other functions below:
 * `notBuiltYet` returns `never`, which fits any declared return type.
 */
export function isRuntimeRunActive(status: string | null | undefined): boolean {
  return notBuiltYet('isRuntimeRunActive', status)
}

export function isRuntimeRunStreaming(run: RunView | null | undefined): boolean {
  return notBuiltYet('isRuntimeRunStreaming', run)
}

export function userTurnsForRun(run: RunView): readonly UITurn[] {
  return notBuiltYet('userTurnsForRun', run)
}

export function runOwnsTurn(run: RunView | null | undefined, turnId: string): boolean {
  return notBuiltYet('runOwnsTurn', run, turnId)
}

/**
 * The type parameter keeps the caller's block type, so a tool block comes back typed as a tool
 * block.
 */
export function cloneUIMessage<Block extends UIMessage>(block: Block): Block {
  return notBuiltYet('cloneUIMessage', block)
}

export function cloneRunView(run: RunView): RunView {
  return notBuiltYet('cloneRunView', run)
}

/**
 * Null is allowed on both sides: there may be no run before the delta, and none after it.
 */
export function applyRunPatch(run: RunView | null, delta: RuntimeDelta): RunView | null {
  return notBuiltYet('applyRunPatch', run, delta)
}
/**
 * A second name for the same function, so a change to its signature reaches the users of both
 * names.
 */
export { applyRunPatch as applyRuntimeRunPatch }

export function transcriptForRun(run: RunView | null): RuntimeTranscript {
  return notBuiltYet('transcriptForRun', run)
}
export { transcriptForRun as projectRuntimeTranscript }

export function createEmptyRuntimeProjection(sessionId = ''): RuntimeProjection {
  return notBuiltYet('createEmptyRuntimeProjection', sessionId)
}

/**
 * Takes the same two frame types that `RuntimeProjectionChange` names as its `event`.
 */
export function reduceRuntimeProjection(
  state: RuntimeProjection,
  frame: RuntimeSnapshotFrame | RuntimeDeltaFrame,
): RuntimeProjection {
  return notBuiltYet('reduceRuntimeProjection', state, frame)
}
