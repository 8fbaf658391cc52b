import { messageIdentityId } from '../../chat-list.normalize'
import type { FsChangeBeacon } from '../runtime/fs-beacon'
import {
  admissibleRuntimeTurns,
  insertRuntimeTurns,
  markRuntimeTurn,
  reconcileRuntimeTurns,
} from '../runtime/runtime-transcript-merge'
import type { TurnList } from './turn-list'
import type { TurnNormalizer } from './turn-normalize'
import type { ChatAssistantTurn, ChatMessage, RuntimeTranscript, RuntimeTurn, UIMessage } from '../types'

export interface TranscriptLiveDeps extends Pick<TurnNormalizer, 'normalizeTurn' | 'normalizeUIMessage'> {
  list: TurnList
  bumpFsChangedAtIfFsMutation: FsChangeBeacon['bumpFsChangedAtIfFsMutation']
}

/** Follows the session's run in the transcript. */
export interface TranscriptLive {
  /** Binds the turns that a send put on screen to the run that the server started for it. */
  bindRuntimeTurn: (invocationId: string, turnId: string, runId: string, turnPosition?: number) => void
  /** Returns false when the history has to be fetched again before these turns have a place. */
  applyRuntimeTranscript: (slice: RuntimeTranscript) => boolean
}

/** The reply that grows, and the state of the run that it shows. */
interface GrowingReply {
  slice: RuntimeTranscript
  turn: ChatAssistantTurn
  listRevision: number
}

export function createTranscriptLive(deps: TranscriptLiveDeps): TranscriptLive {
  const { list, normalizeTurn, normalizeUIMessage, bumpFsChangedAtIfFsMutation } = deps
  let growing: GrowingReply | undefined
  const refused = new WeakSet<RuntimeTranscript>()
  const reportedTools = new WeakSet<UIMessage>()

  function bindRuntimeTurn(invocationId: string, turnId: string, runId: string, turnPosition?: number) {
    if (!invocationId || !turnId || !runId) return
    const isOwn = (each: ChatMessage) => each.role !== 'system' && each.invocationId === invocationId
    const others = list.turns.filter((each) => each.turnId === turnId && !isOwn(each))
    // The history or the run itself has brought another copy already: drop this one.
    const isDouble = (each: ChatMessage) => isOwn(each) && others.some(({ role }) => role === each.role)
    list.show(list.turns.filter((each) => !isDouble(each)))
    for (const own of list.turns.filter(isOwn)) {
      own.turnId = turnId
      own.runtimeRunId = runId
      if (turnPosition !== undefined) own.turnPosition = turnPosition
    }
  }

  /** Reports the file changes of the bot's tools to open files. */
  function reportTools(slice: RuntimeTranscript) {
    // A run that had ended before it was followed is no news.
    if (!slice.streaming && growing?.slice.runId !== slice.runId) return
    for (const { messages = [] } of slice.turns) {
      for (const block of messages) {
        if (block.type !== 'tool' || reportedTools.has(block)) continue
        reportedTools.add(block)
        bumpFsChangedAtIfFsMutation(block)
      }
    }
  }

  /** Updates the growing reply alone, if nothing else has changed: that costs the same in the longest transcript. */
  function growReply(slice: RuntimeTranscript): boolean {
    if (!growing || growing.listRevision !== list.revision() || !onlyReplyGrew(growing.slice, slice))
      return false
    const { turn } = growing
    const before = growing.slice.turns.at(-1)?.messages ?? []
    const blocks = slice.turns.at(-1)?.messages ?? []
    if (blocks !== before) {
      turn.messages = blocks.map(
        (block, index) => (block === before[index] && turn.messages[index]) || normalizeUIMessage(block),
      )
    }
    turn.streaming = true
    growing.slice = slice
    return true
  }

  function turnsOfRun(slice: RuntimeTranscript): ChatMessage[] {
    const turns = slice.turns.map(normalizeTurn)
    const opener = turns.find(({ role }) => role === 'user')
    const reply = turns.findLast(({ role }) => role === 'assistant')
    for (const turn of turns) {
      markRuntimeTurn(turn, slice, turn === opener)
      turn.streaming &&= turn === reply
    }
    return turns
  }

  /** The index from which a retry or an edit replaces the transcript; -1 when that is not on screen. */
  function replacedTail({ runId, operation }: RuntimeTranscript): number {
    const id = operation?.replace_from_message_id
    // A turn of this run may have taken over the one that it replaced.
    const isReplaced = (turn: ChatMessage) => messageIdentityId(turn) === id && turn.runtimeRunId !== runId
    return id ? list.turns.findIndex(isReplaced) : -1
  }

  function showInPlaceOf(existing: readonly ChatMessage[], turns: readonly ChatMessage[]) {
    const next = list.turns.filter((turn) => !existing.includes(turn))
    insertRuntimeTurns(next, turns, existing[0] ? list.turns.indexOf(existing[0]) : next.length)
    list.show(next)
  }

  function applyRuntimeTranscript(slice: RuntimeTranscript): boolean {
    if (!slice.turnId || slice.turns.length === 0) return true
    reportTools(slice)
    if (growReply(slice)) return true
    growing = undefined

    bindRuntimeTurn(slice.invocationId, slice.turnId, slice.runId, slice.turnPosition)
    const incoming = turnsOfRun(slice)
    const existing = list.turns.filter((turn) => belongsToRun(turn, slice, incoming))
    const tail = replacedTail(slice)
    renameSteers(existing, incoming)
    const resolved = reconcileRuntimeTurns(existing, incoming, slice)
    const turns = admissibleRuntimeTurns(list.turns, slice, resolved)
    if (turns.length === 0) return true

    if (tail >= 0) {
      const kept = list.turns.slice(0, tail).filter((turn) => !turns.includes(turn))
      list.show([...kept, ...turns])
    } else {
      const replacesUnknown = slice.operation?.replace_from_message_id && existing.length === 0
      if (replacesUnknown && !refused.has(slice)) {
        // Ask for a fetch once only. If the same slice comes again, the history lacks the replaced turn too.
        refused.add(slice)
        return false
      }
      showInPlaceOf(existing, turns)
    }
    const reply = turns.findLast((turn) => turn.role === 'assistant' && turn.streaming)
    if (reply?.role === 'assistant') growing = { slice, turn: reply, listRevision: list.revision() }
    return true
  }

  return { bindRuntimeTurn, applyRuntimeTranscript }
}

const belongsToRun = (turn: ChatMessage, slice: RuntimeTranscript, incoming: readonly ChatMessage[]) =>
  turn.role !== 'system' &&
  (turn.runtimeRunId === slice.runId ||
    turn.turnId === slice.turnId ||
    incoming.some(({ role, turnId }) => role === turn.role && turnId === turn.turnId))

/**
 * A steer gets its durable turn id while it is on screen. The part of the reply that follows it goes by the same id
 * and has to be found again.
 */
function renameSteers(existing: readonly ChatMessage[], incoming: readonly ChatMessage[]) {
  for (const steer of incoming) {
    const shown = steer.role === 'user' && existing.find(({ id }) => id === steer.id)
    if (!shown || shown.turnId === steer.turnId) continue
    const provisionalId = shown.turnId
    for (const turn of existing) if (turn.turnId === provisionalId) turn.turnId = steer.turnId
  }
}

function onlyReplyGrew(before: RuntimeTranscript, after: RuntimeTranscript): boolean {
  const last = after.turns.length - 1
  return (
    after.streaming &&
    before.runId === after.runId &&
    before.turnId === after.turnId &&
    before.turnPosition === after.turnPosition &&
    before.operation === after.operation &&
    before.turns.length === after.turns.length &&
    before.steerTurnIds.every((id, index) => id === after.steerTurnIds[index]) &&
    after.turns.every((turn, index) => {
      const known = before.turns[index]!
      return turn === known || (index === last && isSameReply(turn, known))
    })
  )
}

const isSameReply = (a: RuntimeTurn, b: RuntimeTurn) =>
  a.role === 'assistant' && a.id === b.id && a.turn_id === b.turn_id && a.turn_position === b.turn_position
