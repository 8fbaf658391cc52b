/*
 * Types the step from stored turns to the messages of a transcript: normalizing converts a block,
 * a turn or a page, and replacing or merging are the two ways to put a page in.
 */
import type { BackgroundTaskTracker } from './background-tasks'
import { notBuiltYet } from './not-built-yet'
import type { ChatMessage, UIMessage, UITurn } from './types'

export interface TranscriptHistoryDeps extends Pick<
  BackgroundTaskTracker,
  'rememberBackgroundTask' | 'applyPendingBackgroundEventsToTool'
> {
  /** The transcript, changed in place. */
  messages: ChatMessage[]
  /**
   * Takes the turn id alone, whereas `TranscriptDeps` asks for the session id too, so that one has
   * to be bound to a session first.
   */
  isTurnRuntimeOwned: (turnId: string) => boolean
}

/** Puts pages of history into a transcript without disturbing what is on screen. */
export interface TranscriptHistory {
  normalizeUIMessage: (block: UIMessage) => UIMessage
  normalizeTurn: (turn: UITurn) => ChatMessage
  normalizeTurns: (turns: readonly UITurn[], sessionId: string) => ChatMessage[]
  replaceMessages: (turns: readonly UITurn[], sessionId: string, options?: { preserveLive?: boolean }) => void
  mergeMessages: (turns: readonly UITurn[], sessionId: string) => void
}

export function createTranscriptHistory(deps: TranscriptHistoryDeps): TranscriptHistory {
  return notBuiltYet('createTranscriptHistory', deps)
}
