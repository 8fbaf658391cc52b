import type { TranscriptController } from './transcript'
import type { ChatAssistantTurn, ChatMessage } from '../types'
import type { ChatViews } from '../views/views'

/** Transcript operations that find the right transcript by themselves. */
export interface TranscriptRouting {
  reattachTurnToSession: (botId: string, sessionId: string, turn: ChatMessage) => void
  removeTurnFromSession: (botId: string, sessionId: string, turn: ChatMessage) => void
  restoreTailFromOptimistic: TranscriptController['restoreTailFromOptimistic']
  hasVisibleAssistantBlocks: (turn: ChatAssistantTurn) => boolean
  finalizeStreamFailure: TranscriptController['finalizeStreamFailure']
}

export const createTranscriptRouting = ({
  sessionTranscript,
  transcriptForTurn,
}: Pick<ChatViews, 'sessionTranscript' | 'transcriptForTurn'>): TranscriptRouting => ({
  reattachTurnToSession: (botId, sessionId, turn) =>
    sessionTranscript(botId, sessionId).reattachTurnToSession(botId, sessionId, turn),
  // Find the transcript by the turn, not by the session: the turn may still be in a draft.
  removeTurnFromSession: (_botId, _sessionId, turn) => transcriptForTurn(turn)?.removeFromView(turn),
  restoreTailFromOptimistic: (botId, sessionId, ...turns) =>
    sessionTranscript(botId, sessionId).restoreTailFromOptimistic(botId, sessionId, ...turns),
  hasVisibleAssistantBlocks: (turn) => transcriptForTurn(turn)?.hasVisibleAssistantBlocks(turn) ?? false,
  finalizeStreamFailure: (turn, ...details) =>
    transcriptForTurn(turn)?.finalizeStreamFailure(turn, ...details),
})
