import { messageIdentityId } from '../../chat-list.normalize'
import type { TurnList } from './turn-list'
import type { ChatAssistantTurn, ChatMessage, ChatUserTurn } from '../types'

/** Inserts and removes single turns. */
export interface TranscriptEdits {
  appendToView: (...turns: ChatMessage[]) => void
  removeFromView: (turn: ChatMessage) => void
  /** Shows the send's own turn in place of any other copy of it. */
  reattachTurnToSession: (turn: ChatMessage) => void
  /** Returns the replaced turns, for `restoreTailFromOptimistic`. */
  replaceTailFromTurn: (turn: ChatMessage, replacements: readonly ChatMessage[]) => ChatMessage[]
  restoreTailFromOptimistic: (
    userTurn: ChatUserTurn | undefined,
    assistantTurn: ChatAssistantTurn,
    replacedTurns: readonly ChatMessage[],
  ) => void
  /** Removes the user's turn and the reply of an exchange. */
  removeRuntimeTurn: (turnId: string) => void
}

export function createTranscriptEdits(list: TurnList): TranscriptEdits {
  const removeWhere = (isMeant: (turn: ChatMessage) => boolean) =>
    list.show(list.turns.filter((turn) => !isMeant(turn)))

  const appendToView = (...turns: ChatMessage[]) => list.show([...list.turns, ...turns])

  /** Also finds the stored copy that has replaced the turn: it has the same key, or the server's id of the turn. */
  function indexOf(turn: ChatMessage): number {
    const index = list.turns.indexOf(turn)
    if (index >= 0) return index
    const identity = messageIdentityId(turn)
    return list.turns.findIndex((each) => each.id === turn.id || messageIdentityId(each) === identity)
  }

  return {
    appendToView,
    removeFromView: (turn) => removeWhere((each) => each === turn),

    reattachTurnToSession(turn) {
      if (list.turns.includes(turn)) return
      const sameKey = list.turns.findIndex(({ id }) => id === turn.id)
      const isSameTurn = ({ role, turnId }: ChatMessage) =>
        role !== 'system' && role === turn.role && !!turnId && turnId === turn.turnId
      const index = sameKey < 0 ? list.turns.findIndex(isSameTurn) : sameKey
      if (index < 0) appendToView(turn)
      else list.show(list.turns.with(index, turn))
    },

    replaceTailFromTurn(turn, replacements) {
      const index = indexOf(turn)
      const start = index < 0 ? list.turns.length : index
      const replaced = list.turns.slice(start)
      list.show([...list.turns.slice(0, start), ...replacements])
      return replaced
    },

    restoreTailFromOptimistic(userTurn, assistantTurn, replacedTurns) {
      // The new reply may be gone already, and a page of history may have brought the old turns back.
      const made = [userTurn, assistantTurn].flatMap((turn) => (turn && list.turns[indexOf(turn)]) ?? [])
      const place = made[0] ? list.turns.indexOf(made[0]) : list.turns.length
      const next = list.turns.filter((turn) => !made.includes(turn))
      const shownIds = new Set(next.map(({ id }) => id))
      next.splice(place, 0, ...replacedTurns.filter(({ id }) => !shownIds.has(id)))
      list.show(next)
    },

    removeRuntimeTurn(turnId) {
      removeWhere((turn) => turn.role !== 'system' && turn.turnId === turnId)
    },
  }
}
