import { messageIdentityId, sortChatMessages } from '../../chat-list.normalize'
import { reconcileBackgroundTasksInMessages } from '../runtime/background-tasks'
import { inheritErrorDetails } from '../runtime/runtime-transcript-merge'
import { isSameValue } from '../same-value'
import type { TurnList } from './turn-list'
import { createTurnNormalizer, type TurnNormalizer, type TurnNormalizerDeps } from './turn-normalize'
import type { ChatMessage, UITurn } from '../types'

export interface TranscriptHistoryDeps extends TurnNormalizerDeps {
  list: TurnList
  /** The session's live run still writes the turn. */
  isTurnRuntimeOwned: (turnId: string) => boolean
  /** A send of this window still awaits the outcome of this invocation. */
  isSendPending: (invocationId: string) => boolean
}

/** Puts pages of history into a transcript without disturbing what is on screen. */
export interface TranscriptHistory extends TurnNormalizer {
  /**
   * Shows the page, with the turns that are still being made unless `preserveLive` is false. `keepEarlier`: also with
   * those before it, as long as it joins on to them. Answers whether it did.
   */
  replaceMessages: (
    turns: readonly UITurn[],
    options?: { preserveLive?: boolean; keepEarlier?: boolean },
  ) => boolean
  /** Adds the page to what is shown. */
  mergeMessages: (turns: readonly UITurn[]) => void
}

export function createTranscriptHistory(deps: TranscriptHistoryDeps): TranscriptHistory {
  const { list, isTurnRuntimeOwned, isSendPending } = deps
  const normalizer = createTurnNormalizer(deps)

  /** The turns of a page under the keys, and where nothing changed as the objects, that are on screen. */
  function turnsForPage(turns: readonly UITurn[]): ChatMessage[] {
    const page = normalizer.normalizeTurns(turns)
    adoptRenderIdentity(page, list.turns)
    const shownById = new Map(list.turns.map((turn) => [turn.id, turn]))
    return page.map((turn) => {
      const shown = shownById.get(turn.id)
      return shown ? keepUnchanged(turn, shown) : turn
    })
  }

  function isLiveBoundaryTurn({ role, turnId, __optimistic, invocationId }: ChatMessage) {
    if (role === 'system') return false
    if (turnId) return isTurnRuntimeOwned(turnId)
    return __optimistic === true && (!invocationId || isSendPending(invocationId))
  }

  function showPage(page: readonly ChatMessage[], next: readonly ChatMessage[]) {
    list.show(next)
    // What the page tells of a task also holds for the rows and tool calls that it does not contain.
    if (page.some(({ role }) => role === 'system')) reconcileBackgroundTasksInMessages(list.turns)
  }

  return {
    ...normalizer,
    replaceMessages(turns, { preserveLive = true, keepEarlier = false } = {}) {
      const page = turnsForPage(turns)
      const start = keepEarlier ? list.turns.findIndex(({ id }) => id === page[0]?.id) : -1
      const earlier = list.turns.slice(0, Math.max(0, start))
      const inPage = new Set(page.map(turnIdentityKey).filter(Boolean))
      const retained = preserveLive
        ? list.turns
            .slice(earlier.length)
            .filter((turn) => isLiveBoundaryTurn(turn) && !inPage.has(turnIdentityKey(turn)))
        : []
      showPage(page, mergeRetainedByPosition([...earlier, ...page], retained))
      return earlier.length > 0
    },
    mergeMessages(turns) {
      const page = turnsForPage(turns)
      const merged = new Map([...list.turns, ...page].map((turn) => [turn.id, turn]))
      showPage(page, sortChatMessages([...merged.values()]))
    },
  }
}

/** What two copies of a turn have in common; empty for a turn that can only be told by its id. */
const turnIdentityKey = ({ turnId, role }: ChatMessage) =>
  turnId && role !== 'system' ? `${turnId}:${role}` : ''

/**
 * Gives incoming turns the keys under which they are on screen. Stored turns are told by the server's id, and those
 * that a send or a run put there by their turn.
 */
function adoptRenderIdentity(incoming: readonly ChatMessage[], shown: readonly ChatMessage[]) {
  const stored = new Map<string, ChatMessage>()
  const unnamed = new Map<string, ChatMessage[]>()
  for (const turn of shown) {
    const identity = messageIdentityId(turn)
    const key = turnIdentityKey(turn)
    if (turn.settled && identity) {
      if (!stored.has(identity)) stored.set(identity, turn)
    } else if (key) unnamed.set(key, [...(unnamed.get(key) ?? []), turn])
  }
  for (const turn of incoming) {
    const prior = stored.get(messageIdentityId(turn)) ?? unnamed.get(turnIdentityKey(turn))?.shift()
    if (!prior || prior.id === turn.id) continue
    turn.serverId ??= turn.id
    turn.id = prior.id
  }
}

/** Retained turns go to their positions, those without one to the end. */
function mergeRetainedByPosition(
  page: readonly ChatMessage[],
  retained: readonly ChatMessage[],
): readonly ChatMessage[] {
  const merged = [...page]
  for (const turn of retained) {
    const position = turn.turnPosition ?? Infinity
    const next = merged.findIndex(({ turnPosition = -Infinity }) => turnPosition > position)
    merged.splice(next < 0 ? merged.length : next, 0, turn)
  }
  return merged
}

/** A refetch mostly brings what is there already: the same object then, so that no view draws it again. */
function keepUnchanged(turn: ChatMessage, shown: ChatMessage): ChatMessage {
  if (turn.role === 'assistant' && shown.role === 'assistant') {
    inheritErrorDetails(turn, shown)
    turn.messages = turn.messages.map((block, index) => {
      const known = shown.messages[index]
      return known && isSameValue(block, known) ? known : block
    })
  }
  return isSameValue(turn, shown) ? shown : turn
}
