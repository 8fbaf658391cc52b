/*
 * Types the lookups on a transcript. The messages are taken as a readonly array, so that a query
 * can't add or remove turns.
 */
import { notBuiltYet } from './not-built-yet'
import type { ChatAssistantTurn, ChatMessage, ChatUserTurn } from './types'

export interface TranscriptQueries {
  latestOptimisticUserText: () => string
  hasTurn: (turn: ChatMessage) => boolean
  /**
   * The role sets the return type: asking with 'user' gives a user turn, with no cast needed.
   */
  findTurnByTurnId: <Role extends ChatMessage['role']>(
    turnId: string,
    role: Role,
  ) => Extract<ChatMessage, { role: Role }> | undefined
  isLatestVisibleUserTurn: (turn: ChatMessage) => boolean
  isLatestVisibleAssistantTurn: (turn: ChatMessage) => boolean
}

export function createTranscriptQueries(messages: readonly ChatMessage[]): TranscriptQueries {
  return notBuiltYet('createTranscriptQueries', messages)
}

/**
 * Takes the turns as an argument, so it can be asked about a list that no transcript holds.
 */
export function isUserInLatestTurn(turns: readonly ChatMessage[], turn: ChatUserTurn): boolean {
  return notBuiltYet('isUserInLatestTurn', turns, turn)
}

export function hasUserTurnForAssistant(turns: readonly ChatMessage[], turn: ChatAssistantTurn): boolean {
  return notBuiltYet('hasUserTurnForAssistant', turns, turn)
}
