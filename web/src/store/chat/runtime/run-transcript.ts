/** Lays a run out as the turns that it adds to the transcript. */
import { userTurnsForRun } from './run-patch'
import { isRuntimeRunActive } from './run-status'
import type {
  ErrorBlock,
  RuntimeTranscript,
  RuntimeTurn,
  RunView,
  SteerTurn,
  UIMessage,
  UITurn,
} from '../types'

/** Begins the turn id of a live steer that has no durable turn yet. */
export const RUNTIME_STEER_TURN_PREFIX = 'queue-steer:'

export const EMPTY_TRANSCRIPT: RuntimeTranscript = Object.freeze({
  runId: '',
  turnId: '',
  invocationId: '',
  continuation: false,
  steerTurnIds: [],
  status: null,
  operation: null,
  turns: [],
  streaming: false,
})

const renderId = (turnId: string, role: RuntimeTurn['role']) => `runtime:${turnId}:${role}`

/** The turn id of a steer until the server gives it a durable one. */
export const provisionalSteerTurnId = ({ item_id }: SteerTurn) => RUNTIME_STEER_TURN_PREFIX + item_id

/**
 * Returns the turns of a run. With `previous`, every turn that stayed the same is the same object, so that a reply that
 * grows touches nothing but its own turn.
 */
export function transcriptForRun(run: RunView | null, previous?: RuntimeTranscript): RuntimeTranscript {
  if (!run || run.configuration_only) return EMPTY_TRANSCRIPT
  const streaming = isRuntimeRunActive(run.status)
  const turnId = run.resume_turn?.turn_id || run.turn_id || ''
  const turnPosition = run.resume_turn?.turn_position ?? run.turn_position
  const reply = replyOfRun(run, streaming)
  const steers = reply ? shownSteers(run, streaming) : []
  const layout: Layout = { run, streaming, turnId, turnPosition, steers }

  const turns = [...plainUserTurns(layout), ...(reply ? replyTurns(layout, reply) : [])]
  return {
    runId: run.run_id,
    turnId,
    ...(turnPosition !== undefined && { turnPosition }),
    invocationId: run.invocation_id ?? '',
    continuation: false,
    steerTurnIds: steers.map(steerTurnId),
    status: run.status || null,
    operation: run.operation ?? null,
    turns: keepUnchanged(previous?.turns, turns),
    streaming,
  }
}

interface Layout {
  run: RunView
  streaming: boolean
  turnId: string
  turnPosition: number | undefined
  /** Sorted by their place in the reply. */
  steers: readonly SteerTurn[]
}

interface Reply {
  blocks: readonly UIMessage[]
  /** What the run is doing right now; shown after all other blocks. */
  status: UIMessage | undefined
  /** The number of blocks that come from the earlier reply which the run continues. */
  offset: number
}

const steerTurnId = (steer: SteerTurn) => steer.turn_id || provisionalSteerTurnId(steer)

/** The steers to show: all of a live run, but only the applied ones of an ended run. */
function shownSteers(run: RunView, streaming: boolean): SteerTurn[] {
  const shown = (run.steer_turns ?? []).filter(({ status }) => streaming || status === 'applied')
  return shown.sort(
    (a, b) =>
      (a.after_message_id ?? 0) - (b.after_message_id ?? 0) ||
      Date.parse(a.timestamp ?? '') - Date.parse(b.timestamp ?? '') ||
      (a.item_id < b.item_id ? -1 : 1),
  )
}

const userTurnWithId = (run: RunView, turnId: string | undefined): UITurn | undefined =>
  turnId ? userTurnsForRun(run).find(({ turn_id }) => turn_id === turnId) : undefined

function positionOf({ run, turnId, turnPosition }: Layout, id: string): number | undefined {
  if (!id) return undefined
  const own = userTurnWithId(run, id)?.turn_position
  if (own !== undefined) return own
  if (id === turnId) return turnPosition
  return run.steer_turns?.find((steer) => steer.turn_id === id)?.turn_position
}

/** The user turns before the reply: all but the steers. */
function plainUserTurns(layout: Layout): RuntimeTurn[] {
  const steered = new Set(layout.steers.flatMap(({ turn_id }) => turn_id || []))
  return userTurnsForRun(layout.run)
    .filter(({ turn_id }) => !steered.has(turn_id ?? ''))
    .map((turn) => {
      const turnId = turn.turn_id || layout.turnId
      return {
        ...turn,
        id: renderId(turnId, 'user'),
        turn_id: turnId,
        turn_position: turn.turn_position ?? positionOf(layout, turnId),
        role: 'user',
      }
    })
}

/** The blocks of the reply; undefined while an ended run has nothing to show. */
function replyOfRun(run: RunView, streaming: boolean): Reply | undefined {
  const earlier = run.resume_turn?.messages ?? []
  const offset = earlier.length
  const live = run.messages.map((block) => renumbered(block, block.id + offset))
  const blocks = [...earlier.map(renumbered), ...live.filter(({ type }) => type !== 'status')]
  const code = run.error_code
  if (code && !blocks.some(({ type }) => type === 'error')) {
    const highestId = [...blocks, ...live].reduce((highest, { id }) => Math.max(highest, id), -1)
    blocks.push(errorOfRun(run, code, highestId + 1))
  }
  if (!streaming && blocks.length === 0) return undefined
  return { blocks, status: streaming ? live.find(({ type }) => type === 'status') : undefined, offset }
}

const errorOfRun = (run: RunView, code: string, id: number): ErrorBlock => ({
  id,
  type: 'error',
  code,
  content: '',
  ...(run.request_id && { request_id: run.request_id }),
  ...(run.trace_id && { trace_id: run.trace_id }),
})

/** The reply, split where a steer was put into it. */
function replyTurns(layout: Layout, { blocks, status, offset }: Reply): RuntimeTurn[] {
  const { run, streaming, steers } = layout
  const turns: RuntimeTurn[] = []
  const addSegment = (turnId: string, timestamp: string | undefined, messages: readonly UIMessage[]) =>
    turns.push({
      id: renderId(turnId, 'assistant'),
      turn_id: turnId,
      turn_position: positionOf(layout, turnId),
      role: 'assistant',
      timestamp,
      messages,
    })

  let start = 0
  let segmentId = layout.turnId
  let writtenAt = run.resume_turn?.timestamp ?? run.started_at
  for (const steer of steers) {
    const lastBefore = (steer.after_message_id ?? 0) + offset
    const next = blocks.findIndex(({ id }, index) => index >= start && id > lastBefore)
    const end = next < 0 ? blocks.length : next
    if (end > start) addSegment(segmentId, writtenAt, blocks.slice(start, end))
    start = end
    segmentId = steerTurnId(steer)
    writtenAt = steer.timestamp
    turns.push(steerUserTurn(run, steer))
  }

  const rest = status ? [...blocks.slice(start), status] : blocks.slice(start)
  const hasReply = turns.some(({ role }) => role === 'assistant')
  if (streaming || rest.length > 0 || !hasReply) addSegment(segmentId, writtenAt, rest)
  return turns
}

function steerUserTurn(run: RunView, steer: SteerTurn): RuntimeTurn {
  const durable = userTurnWithId(run, steer.turn_id)
  return {
    ...(durable ?? { text: steer.text, timestamp: steer.timestamp }),
    // The durable turn's id can't be the key: it arrives while the steer is on screen already.
    id: renderId(provisionalSteerTurnId(steer), 'user'),
    turn_id: steerTurnId(steer),
    turn_position: durable?.turn_position ?? steer.turn_position,
    role: 'user',
  }
}

const renumberedBlocks = new WeakMap<UIMessage, UIMessage>()

/** The block under another id. Returns the same copy each time, since the same object means that nothing changed. */
function renumbered(block: UIMessage, id: number): UIMessage {
  if (block.id === id) return block
  const known = renumberedBlocks.get(block)
  if (known?.id === id) return known
  const copy = { ...block, id }
  renumberedBlocks.set(block, copy)
  return copy
}

function keepUnchanged(previous: readonly RuntimeTurn[] | undefined, turns: RuntimeTurn[]) {
  if (!previous) return turns
  const next = turns.map((turn) => {
    const known = previous.find(({ id }) => id === turn.id)
    return known && isSameTurn(known, turn) ? known : turn
  })
  const isSame = next.length === previous.length && next.every((turn, index) => turn === previous[index])
  return isSame ? previous : next
}

function isSameTurn(known: RuntimeTurn, turn: RuntimeTurn): boolean {
  const fields = Object.keys(turn) as (keyof RuntimeTurn)[]
  return (
    fields.length === Object.keys(known).length &&
    fields.every((field) =>
      field === 'messages' ? isSameList(known.messages, turn.messages) : known[field] === turn[field],
    )
  )
}

const isSameList = (a: readonly UIMessage[] = [], b: readonly UIMessage[] = []) =>
  a === b || (a.length === b.length && a.every((block, index) => block === b[index]))
