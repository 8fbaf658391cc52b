/**
 * Merges the live turns of a run with the settled turns of the history. Turns are changed in place, since the screen
 * watches them; a block that changes is replaced by a new one.
 */
import { isRuntimeSteerTurnId } from '../../chat-list.normalize'
import { isRuntimeRunActive } from './run-status'
import type {
  ChatAssistantTurn,
  ChatMessage,
  ErrorBlock,
  ErrorDetails,
  RuntimeTranscript,
  UIMessage,
} from '../types'

/** Marks a turn with its run. The turns that open the run get the run's turn id; steers keep their own. */
export function markRuntimeTurn<Turn extends ChatMessage>(
  turn: Turn,
  slice: RuntimeTranscript,
  isFirstUserTurn: boolean,
): Turn {
  const isSteer = slice.steerTurnIds.includes(turn.turnId ?? '')
  const opensRun = turn.role === 'assistant' ? !followsSteer(turn, slice) : isFirstUserTurn && !isSteer
  if (opensRun || !turn.turnId) {
    turn.turnId = slice.turnId
    if (slice.turnPosition !== undefined) turn.turnPosition ??= slice.turnPosition
  }
  turn.runtimeRunId = slice.runId
  turn.__optimistic = false
  if (turn.role === 'assistant') turn.streaming = slice.streaming
  else if (turn.role === 'user') {
    if (isSteer) turn.runtimeSteer = true
    if (slice.continuation) turn.runtimeContinuation = true
  }
  return turn
}

/** Whether this part of the reply was written after a steer. */
const followsSteer = ({ turnId }: ChatMessage, { turns }: RuntimeTranscript) =>
  isRuntimeSteerTurnId(turnId) || turns.some(({ role, turn_id }) => role === 'user' && turn_id === turnId)

/** Returns the turns of a run as they are to be shown. A turn on screen is updated, and keeps its place and key. */
export function reconcileRuntimeTurns(
  existing: readonly ChatMessage[],
  incoming: readonly ChatMessage[],
  slice: RuntimeTranscript,
): ChatMessage[] {
  const unmatched = new Set(existing)
  const resolved = incoming.map((turn) => {
    const shown = [...unmatched].find(({ role, turnId }) => role === turn.role && turnId === turn.turnId)
    if (!shown) return turn
    unmatched.delete(shown)
    if (!isStoredCopyBetter(shown, slice)) takeOver(shown, turn)
    return shown
  })
  // The run may bring only the user's turns or only the reply: keep the other side.
  const others = [...unmatched]
  const reply = others.find(({ role }) => role === 'assistant')
  if (reply && !incoming.some(({ role }) => role === 'assistant')) resolved.push(reply)
  if (incoming.some(({ role }) => role === 'user')) return resolved
  return [...others.filter(({ role }) => role === 'user'), ...resolved]
}

/** Whether the history's copy of a turn holds: an ended run adds nothing to it, unless it replaces the turn. */
function isStoredCopyBetter(shown: ChatMessage, { status, operation }: RuntimeTranscript): boolean {
  if (!shown.settled || operation) return false
  if (shown.role === 'assistant') return status === 'completed' && shown.messages.length > 0
  return !isRuntimeRunActive(status)
}

function takeOver(shown: ChatMessage, turn: ChatMessage) {
  if (shown.role === 'assistant' && turn.role === 'assistant') {
    inheritErrorDetails(turn, shown)
    if (onlyReportsFailure(turn) && shown.turnPosition !== undefined && shown.messages.some(isOutput)) {
      turn.messages = appendRuntimeErrors(shown.messages, turn.messages)
    }
  }
  const { id, turnPosition = turn.turnPosition } = shown
  Object.assign(shown, turn, { id, settled: false }, turnPosition !== undefined && { turnPosition })
}

const isOutput = ({ type }: UIMessage) => type !== 'error' && type !== 'status'
const onlyReportsFailure = ({ streaming, messages }: ChatAssistantTurn) =>
  !streaming && !messages.some(isOutput)

/** Leaves out what a finished run must not bring back: turns that were removed from the transcript since. */
export function admissibleRuntimeTurns(
  messages: readonly ChatMessage[],
  slice: RuntimeTranscript,
  resolved: readonly ChatMessage[],
): ChatMessage[] {
  if (isRuntimeRunActive(slice.status)) return [...resolved]
  const newestSettled = messages.reduce(
    (newest, { settled, turnPosition }) => (settled ? Math.max(newest, turnPosition ?? newest) : newest),
    -Infinity,
  )
  const shownTurnIds = new Set(messages.map(({ turnId }) => turnId))
  // A message that was stopped before its reply began went back to its composer. If the server has kept it, so has the
  // history.
  const isTakenBack = slice.status === 'aborted' && !slice.turns.some((turn) => turn.messages?.some(isOutput))
  return resolved.filter(
    (turn) =>
      messages.includes(turn) ||
      (turn.turnId && shownTurnIds.has(turn.turnId)) ||
      (!isTakenBack && (turn.turnPosition ?? Infinity) > newestSettled),
  )
}

/** Inserts turns at their position, those without one at `fallbackIndex`, all in their own order. */
export function insertRuntimeTurns(
  messages: ChatMessage[],
  turns: readonly ChatMessage[],
  fallbackIndex: number,
): void {
  let cursor = 0
  for (const turn of turns) {
    const index = placeFor(turn, messages, cursor, fallbackIndex)
    messages.splice(index, 0, turn)
    cursor = index + 1
  }
}

function placeFor(
  { turnId, turnPosition }: ChatMessage,
  messages: readonly ChatMessage[],
  cursor: number,
  fallbackIndex: number,
): number {
  if (turnPosition !== undefined) {
    const next = messages.findIndex(
      (turn, index) => index >= cursor && (turn.turnPosition ?? Infinity) > turnPosition,
    )
    return next < 0 ? messages.length : next
  }
  return isRuntimeSteerTurnId(turnId) ? messages.length : Math.max(cursor, fallbackIndex)
}

export const isErrorBlock = (block: UIMessage): block is ErrorBlock => block.type === 'error'

export function isSameError(block: ErrorDetails, error: ErrorDetails): boolean {
  if (block.request_id && error.request_id) return block.request_id === error.request_id
  if (block.trace_id && error.trace_id) return block.trace_id === error.trace_id
  if (error.code) return block.code === error.code
  return !block.code && block.content === error.content
}

/** The id of a block that the client adds to a reply, after all others. */
export const nextAssistantMessageId = (blocks: readonly UIMessage[]) =>
  blocks.reduce((highest, { id }) => Math.max(highest, id), -1) + 1

/** Adds the errors that `blocks` lacks; returns the same list when it lacks none. */
export function appendRuntimeErrors(blocks: UIMessage[], incoming: readonly UIMessage[]): UIMessage[] {
  return incoming.filter(isErrorBlock).reduce((list, error) => {
    const isKnown = list.some((block) => isErrorBlock(block) && isSameError(block, error))
    return isKnown ? list : [...list, { ...error, id: nextAssistantMessageId(list) }]
  }, blocks)
}

/** Puts the errors of a failed or lost run back after each history page: the history doesn't store them. */
export function restoreTerminalRuntimeErrors(
  messages: readonly ChatMessage[],
  slice: RuntimeTranscript | undefined,
): void {
  if (slice?.status !== 'errored' && slice?.status !== 'lost') return
  for (const { role, turn_id: turnId, messages: blocks = [] } of slice.turns) {
    if (role !== 'assistant' || !turnId) continue
    const shown = messages.findLast((turn) => turn.role === 'assistant' && turn.turnId === turnId)
    if (shown?.role === 'assistant') shown.messages = appendRuntimeErrors(shown.messages, blocks)
  }
}

/** Fills in what only the other report of the same error says. Returns the same block when that is nothing. */
export function fillErrorBlockDetails(block: ErrorBlock, source: ErrorDetails): ErrorBlock {
  if (!block.code || block.code !== source.code) return block
  const filled = { ...block }
  if (!block.request_id && !block.trace_id) {
    if (source.request_id) filled.request_id = source.request_id
    if (source.trace_id) filled.trace_id = source.trace_id
  }
  const takesArgs = !block.args && source.args
  if (takesArgs) filled.args = source.args
  // Text and arguments belong together.
  if (source.content && (takesArgs || !block.content)) filled.content = source.content
  return isSameDetails(filled, block) ? block : filled
}

const isSameDetails = (a: ErrorBlock, b: ErrorBlock) =>
  a.request_id === b.request_id && a.trace_id === b.trace_id && a.args === b.args && a.content === b.content

function fillErrors(turn: ChatAssistantTurn, sourceOf: (error: ErrorBlock) => ErrorDetails | undefined) {
  const filled = turn.messages.map((block) => {
    const source = isErrorBlock(block) && sourceOf(block)
    return source ? fillErrorBlockDetails(block, source) : block
  })
  if (filled.some((block, index) => block !== turn.messages[index])) turn.messages = filled
}

/** Passes error details that only the live run reported on to the next copy of its reply. */
export function inheritErrorDetails(incoming: ChatAssistantTurn, shown: ChatAssistantTurn): void {
  const errors = shown.messages.filter(isErrorBlock)
  if (errors.length > 0) fillErrors(incoming, ({ code }) => errors.find((error) => error.code === code))
}

/** Fills in the details of the turn's errors. Returns whether the turn has an error block at all. */
export function fillTurnErrorDetails(turn: ChatAssistantTurn, source: ErrorDetails): boolean {
  fillErrors(turn, () => source)
  return turn.messages.some(isErrorBlock)
}

export function fillRunErrorDetails(
  messages: readonly ChatMessage[],
  runId: string,
  source: ErrorDetails,
): void {
  const turn = runId && messages.find((each) => each.role === 'assistant' && each.runtimeRunId === runId)
  if (turn && turn.role === 'assistant') fillTurnErrorDetails(turn, source)
}
