/**
 * Puts the live turns of a run and the settled ones of the history together. Turns change in place, since the screen
 * follows them; a block that changes becomes a new one.
 */
import { isRuntimeSteerTurnId } from '../../chat-list.normalize'
import { trimmedText } from '@/utils/records'
import { isRuntimeRunActive } from './run-status'
import type {
  ChatAssistantTurn,
  ChatMessage,
  ErrorBlock,
  ErrorDetails,
  RuntimeTranscript,
  UIMessage,
} from '../types'

/** Marks a turn with its run. The turns that open the run get its own turn id; what was put into it keeps its own. */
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

/** The part of a reply that was written after something was put into it. */
const followsSteer = ({ turnId }: ChatMessage, { turns }: RuntimeTranscript) =>
  isRuntimeSteerTurnId(turnId) ||
  turns.some(({ role, turn_id }) => role === 'user' && trimmedText(turn_id) === turnId)

/**
 * The turns of a run as they are to be shown: those that are on screen already take the news over and keep their
 * place and key.
 */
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
  // The run may carry only one side of the exchange: the other one stays.
  const others = [...unmatched]
  const reply = others.find(({ role }) => role === 'assistant')
  if (reply && !incoming.some(({ role }) => role === 'assistant')) resolved.push(reply)
  if (incoming.some(({ role }) => role === 'user')) return resolved
  return [...others.filter(({ role }) => role === 'user'), ...resolved]
}

/** A run that is over has nothing to add to what the history says, unless it replaces that. */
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

/** A finished run must not re-add turns that were since removed from the transcript. */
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

/** Puts turns in by their position, and those without one at the fallback, all in their own order. */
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

/** A block that the client adds to a reply comes after all others. */
export const nextAssistantMessageId = (blocks: readonly UIMessage[]) =>
  blocks.reduce((highest, { id }) => Math.max(highest, id), -1) + 1

/** The blocks with those errors of the others that they lack; the same list when they lack none. */
export function appendRuntimeErrors(blocks: UIMessage[], incoming: readonly UIMessage[]): UIMessage[] {
  return incoming.filter(isErrorBlock).reduce((list, error) => {
    const isKnown = list.some((block) => isErrorBlock(block) && isSameError(block, error))
    return isKnown ? list : [...list, { ...error, id: nextAssistantMessageId(list) }]
  }, blocks)
}

/** The history doesn't store why a run failed or was lost: its errors go back to their replies after each page. */
export function restoreTerminalRuntimeErrors(
  messages: readonly ChatMessage[],
  slice: RuntimeTranscript | undefined,
): void {
  if (slice?.status !== 'errored' && slice?.status !== 'lost') return
  for (const { role, turn_id, messages: blocks = [] } of slice.turns) {
    const turnId = trimmedText(turn_id)
    if (role !== 'assistant' || !turnId) continue
    const shown = messages.findLast((turn) => turn.role === 'assistant' && turn.turnId === turnId)
    if (shown?.role === 'assistant') shown.messages = appendRuntimeErrors(shown.messages, blocks)
  }
}

/** The error with what another account of it says and it does not; the same block when that is nothing. */
export function fillErrorBlockDetails(block: ErrorBlock, source: ErrorDetails): ErrorBlock {
  if (!block.code || block.code !== source.code) return block
  const filled = { ...block }
  if (!block.request_id && !block.trace_id) {
    if (source.request_id) filled.request_id = source.request_id
    if (source.trace_id) filled.trace_id = source.trace_id
  }
  const takesArgs = !block.args && source.args
  if (takesArgs) filled.args = source.args
  // A text belongs to its arguments.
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

/** What only the live run told of an error stays with the next copy of its reply. */
export function inheritErrorDetails(incoming: ChatAssistantTurn, shown: ChatAssistantTurn): void {
  const errors = shown.messages.filter(isErrorBlock)
  if (errors.length > 0) fillErrors(incoming, ({ code }) => errors.find((error) => error.code === code))
}

/** Answers whether the turn has an error block at all. */
export function fillTurnErrorDetails(turn: ChatAssistantTurn, source: ErrorDetails): boolean {
  fillErrors(turn, () => source)
  return turn.messages.some(isErrorBlock)
}

export function fillRunErrorDetails(
  messages: readonly ChatMessage[],
  runId: string,
  source: ErrorDetails,
): void {
  const id = runId.trim()
  const turn = id && messages.find((each) => each.role === 'assistant' && each.runtimeRunId === id)
  if (turn && turn.role === 'assistant') fillTurnErrorDetails(turn, source)
}
