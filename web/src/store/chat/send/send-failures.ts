import type { ChatAssistantTurn, FailureStage } from '../types'

/** A send that failed. `feedback` is what the server said of it, for the error decoder to read. */
export class StreamFailureError extends Error {
  override name = 'StreamFailureError'

  constructor(
    message: string,
    readonly stage: FailureStage,
    readonly feedback?: unknown,
    /** The server may have taken the message all the same. */
    readonly outcomeUnknown = false,
  ) {
    super(message)
  }
}

/** A request that got no answer. The server may have taken one that has left the window. */
export const unansweredFailure = (
  texts: { sendFailedMessage: () => string; sendOutcomeUnknownMessage: () => string },
  wasTransmitted: boolean,
) =>
  wasTransmitted
    ? new StreamFailureError(texts.sendOutcomeUnknownMessage(), 'startup', undefined, true)
    : new StreamFailureError(texts.sendFailedMessage(), 'startup')

/** A message that the server read as a command, and refused. */
export class CommandStreamError extends StreamFailureError {
  override name = 'CommandStreamError'

  constructor(message: string, feedback?: unknown) {
    super(message, 'startup', feedback)
  }
}

/**
 * What is known of a stopped message. "ended": its run is over. "unsent": it never left this window. "open": the run
 * may still go on. "dropped": its outcome no longer matters.
 */
export type StopOutcome = 'ended' | 'unsent' | 'open' | 'dropped'

/** The end of a send whose run was stopped: never shown as a failure. */
export class StopError extends Error {
  override name = 'AbortError'

  constructor(
    readonly outcome: StopOutcome,
    message = 'aborted',
  ) {
    super(message)
  }
}

export const isAbortError = (failure: unknown): boolean =>
  failure instanceof Error && failure.name === 'AbortError'

/** A new message has started once its run is accepted; a retry or an edit, once its reply shows something. */
export function failureStage(
  turn: ChatAssistantTurn,
  replacesTurn: boolean,
  replacementHasOutput: boolean,
): FailureStage {
  const hasStarted = replacesTurn ? replacementHasOutput : !!turn.runtimeRunId
  return hasStarted ? 'stream' : 'startup'
}
