/*
 * Looks up the transcript that holds a given turn and passes the call on to it, so that a caller
 * needs the turn but no session. The lookup is made anew at each call. Without a transcript,
 * nothing is removed or finalized and no block counts as visible.
 */
import type { TranscriptController } from './transcript'
import type { ChatAssistantTurn, ChatMessage } from '../types'
import type { ChatViews } from '../views/views'

/** Transcript operations that find the transcript by its turn: that may still be in a draft. */
export interface TranscriptRouting {
  removeTurnFromSession: (turn: ChatMessage) => void
  hasVisibleAssistantBlocks: (turn: ChatAssistantTurn) => boolean
  finalizeStreamFailure: TranscriptController['finalizeStreamFailure']
}

export const createTranscriptRouting = ({
  transcriptForTurn,
}: Pick<ChatViews, 'transcriptForTurn'>): TranscriptRouting => ({
  removeTurnFromSession: (turn) => transcriptForTurn(turn)?.removeFromView(turn),
  hasVisibleAssistantBlocks: (turn) => transcriptForTurn(turn)?.hasVisibleAssistantBlocks(turn) ?? false,
  // Passes `keepTurn` on just as it came, so that its default is set in one place, by the
  // transcript.
  finalizeStreamFailure: (turn, ...details) =>
    transcriptForTurn(turn)?.finalizeStreamFailure(turn, ...details),
})
