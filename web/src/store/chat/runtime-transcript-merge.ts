/** Puts the live turns of a run and the settled ones of the history together. Changes what it is given. */
import { notBuiltYet } from './not-built-yet'
import type {
  ChatAssistantTurn,
  ChatMessage,
  ErrorBlock,
  ErrorDetails,
  RuntimeTranscript,
  UIMessage,
} from './types'

/**
 * Generic, so that the turn comes back with the type it had. It throws for now, like the functions
 * below that end in `notBuiltYet`.
 */
export function markRuntimeTurn<Turn extends ChatMessage>(
  turn: Turn,
  slice: RuntimeTranscript,
  isFirstUserTurn: boolean,
): Turn {
  return notBuiltYet('markRuntimeTurn', turn, slice, isFirstUserTurn)
}

/**
 * Both lists are readonly, so a caller has to take the returned list as the outcome.
 */
export function reconcileRuntimeTurns(
  existing: readonly ChatMessage[],
  incoming: readonly ChatMessage[],
  slice: RuntimeTranscript,
): ChatMessage[] {
  return notBuiltYet('reconcileRuntimeTurns', existing, incoming, slice)
}

export function admissibleRuntimeTurns(
  messages: readonly ChatMessage[],
  slice: RuntimeTranscript,
  resolved: readonly ChatMessage[],
): ChatMessage[] {
  return notBuiltYet('admissibleRuntimeTurns', messages, slice, resolved)
}

/**
 * Returns nothing and takes `messages` as a mutable array: by its type the outcome lands in the
 * caller's own list, unlike with `reconcileRuntimeTurns`.
 */
export function insertRuntimeTurns(
  messages: ChatMessage[],
  turns: readonly ChatMessage[],
  fallbackIndex: number,
): void {
  return notBuiltYet('insertRuntimeTurns', messages, turns, fallbackIndex)
}

/**
 * `readonly` covers the array alone. Turns cannot be added or removed through it, but the fields
 * of a turn stay as assignable as its type makes them.
 */
export function restoreTerminalRuntimeErrors(
  messages: readonly ChatMessage[],
  slice: RuntimeTranscript | undefined,
): void {
  return notBuiltYet('restoreTerminalRuntimeErrors', messages, slice)
}

export function fillErrorBlockDetails(block: ErrorBlock, source: ErrorDetails): void {
  return notBuiltYet('fillErrorBlockDetails', block, source)
}

export function inheritErrorDetails(incoming: ChatAssistantTurn, shown: ChatAssistantTurn): void {
  return notBuiltYet('inheritErrorDetails', incoming, shown)
}

/** Answers whether the turn has an error block at all. */
export function fillTurnErrorDetails(turn: ChatAssistantTurn, source: ErrorDetails): boolean {
  return notBuiltYet('fillTurnErrorDetails', turn, source)
}

export function fillRunErrorDetails(
  messages: readonly ChatMessage[],
  runId: string,
  source: ErrorDetails,
): void {
  return notBuiltYet('fillRunErrorDetails', messages, runId, source)
}

/**
 * A type guard: after a true answer the block is narrowed to `ErrorBlock`, so its fields can be
 * read without a cast.
 */
export const isErrorBlock = (block: UIMessage): block is ErrorBlock => block.type === 'error'

export function isSameError(block: ErrorDetails, error: ErrorDetails): boolean {
  return notBuiltYet('isSameError', block, error)
}

/**
 * Only `blocks` is open to change. Two mutable lists in the wrong order would still type-check, so
 * mind the order.
 */
export function appendRuntimeErrors(blocks: UIMessage[], incoming: readonly UIMessage[]): void {
  return notBuiltYet('appendRuntimeErrors', blocks, incoming)
}
