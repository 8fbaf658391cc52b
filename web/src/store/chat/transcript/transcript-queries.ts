import { messageIdentityId } from '../../chat-list.normalize'
import type { ChatAssistantTurn, ChatMessage, ChatUserTurn } from '../types'

export interface TranscriptQueries {
  /** The text that the user sent last, for the provisional title of a new chat. */
  latestOptimisticUserText: () => string
  hasTurn: (turn: ChatMessage) => boolean
  findTurnByTurnId: <Role extends ChatMessage['role']>(
    turnId: string,
    role: Role,
  ) => Extract<ChatMessage, { role: Role }> | undefined
  isLatestVisibleUserTurn: (turn: ChatMessage) => boolean
  isLatestVisibleAssistantTurn: (turn: ChatMessage) => boolean
}

const isConfirmed = ({ __optimistic }: ChatMessage) => !__optimistic

export function createTranscriptQueries(turns: readonly ChatMessage[]): TranscriptQueries {
  function isLatest(turn: ChatMessage, role: ChatMessage['role']) {
    const latest = turns.findLast((each) => each.role === role && isConfirmed(each))
    return turn.role === role && !!latest && messageIdentityId(latest) === messageIdentityId(turn)
  }

  return {
    latestOptimisticUserText() {
      const latest = turns.findLast((turn) => turn.role === 'user')
      return latest?.text.trim() ?? ''
    },
    hasTurn: (turn) => turns.includes(turn),
    findTurnByTurnId<Role extends ChatMessage['role']>(turnId: string, role: Role) {
      const isMeant = (turn: ChatMessage): turn is Extract<ChatMessage, { role: Role }> =>
        turn.role === role && turn.turnId === turnId
      return turnId ? turns.find(isMeant) : undefined
    },
    isLatestVisibleUserTurn: (turn) => isLatest(turn, 'user'),
    isLatestVisibleAssistantTurn: (turn) => isLatest(turn, 'assistant'),
  }
}

/** Whether the turn belongs to the last exchange, so that an edit leaves nothing after it. */
export function isUserInLatestTurn(turns: readonly ChatMessage[], turn: ChatUserTurn): boolean {
  const latest = turns.findLast((each) => each.role !== 'system' && isConfirmed(each))
  return !!turn.turnId && latest?.turnId === turn.turnId
}

/** Whether the reply has a user's turn of its own. Without one it doesn't count as the answer to an earlier turn. */
export const hasUserTurnForAssistant = (
  turns: readonly ChatMessage[],
  { turnId }: ChatAssistantTurn,
): boolean =>
  !!turnId && turns.some((turn) => turn.role === 'user' && isConfirmed(turn) && turn.turnId === turnId)
