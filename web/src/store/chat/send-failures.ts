import type { FailureStage } from './types'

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

/** A message that the server read as a command, and refused. */
export class CommandStreamError extends StreamFailureError {
  override name = 'CommandStreamError'

  constructor(message: string, feedback?: unknown) {
    super(message, 'startup', feedback)
  }
}

/** What a stop leaves behind: never shown as a failure. */
export function createAbortError(message = 'aborted'): Error {
  return Object.assign(new Error(message), { name: 'AbortError' })
}

export const isAbortError = (failure: unknown): failure is Error =>
  failure instanceof Error && failure.name === 'AbortError'
