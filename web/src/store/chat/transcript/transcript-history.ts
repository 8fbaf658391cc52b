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
   * Shows the page. Turns of a live run or send stay, and so do the turns before the page, if it joins on to them:
   * otherwise the text that is being read would jump, or be gone. With `preserveLive` false, nothing stays. Returns
   * whether there are turns before the page.
   */
  replaceMessages: (turns: readonly UITurn[], options?: { preserveLive?: boolean }) => boolean
  /** Adds the page to what is shown. */
  mergeMessages: (turns: readonly UITurn[]) => void
}

export function createTranscriptHistory(deps: TranscriptHistoryDeps): TranscriptHistory {
  const { list, isTurnRuntimeOwned, isSendPending } = deps
  const normalizer = createTurnNormalizer(deps)

  /** The turns of a page, under the keys that they have on screen. Unchanged parts stay the same objects. */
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
    // The page may tell of tasks whose rows and tool calls are on other pages: update those too.
    if (page.some(({ role }) => role === 'system')) reconcileBackgroundTasksInMessages(list.turns)
  }

  return {
    ...normalizer,
    replaceMessages(turns, { preserveLive = true } = {}) {
      const page = turnsForPage(turns)
      const start = preserveLive ? list.turns.findIndex(({ id }) => id === page[0]?.id) : -1
      const pageIds = new Set(page.map(({ id }) => id))
      const earlier = list.turns.slice(0, Math.max(0, start)).filter(({ id }) => !pageIds.has(id))
      const inPage = new Set(page.map(turnIdentityKey).filter(Boolean))
      const retained = preserveLive
        ? list.turns
            .slice(Math.max(0, start))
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

/** The same for two copies of a turn; empty for a turn that only its id identifies. */
const turnIdentityKey = ({ turnId, role }: ChatMessage) =>
  turnId && role !== 'system' ? `${turnId}:${role}` : ''

/**
 * Gives incoming turns the keys that they have on screen. Stored turns are found by the server's id, those that a send
 * or a run added by their turn id.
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

/** Inserts retained turns at their positions, those without one at the end. */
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

/** Returns the shown object for a turn that has not changed, so that a refetch draws nothing again. */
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
