/**
 * Which chat the window is with. It follows the workbench's tabs; the rest of the chat only reads it, and tells what
 * happened. Nothing else writes the stored selection.
 */
import type { ChatSelection, StoredSelection } from './types'

export interface NewChatChoice {
  /** The person asked for it, or has chosen who answers there. */
  explicitSelection?: boolean
  /** The window is there by the person's wish. True for what they chose unless told otherwise. */
  draftIntent?: boolean
}

export interface FrontChat extends ChatSelection {
  /** Unless told, a session counts as chosen when the chat before it did. */
  showSession: (id: string, explicitSelection?: boolean) => void
  showNewChat: (choice?: NewChatChoice) => void
  /** Says whether the person has decided on the new chat in front. */
  settleNewChat: (explicitSelection: boolean) => void
}

export function createFrontChat({
  currentBotId,
  sessionId,
  explicitSelection,
  draftIntent,
}: StoredSelection): FrontChat {
  function show(id: string | null, isExplicit: boolean, isWished: boolean) {
    sessionId.value = id
    explicitSelection.value = isExplicit
    draftIntent.value = isWished
  }
  return {
    currentBotId,
    sessionId,
    explicitSelection,
    showSession: (id, isExplicit = explicitSelection.value) => show(id, isExplicit, false),
    showNewChat: ({ explicitSelection: isExplicit = false, draftIntent: isWished = isExplicit } = {}) =>
      show(null, isExplicit, isWished),
    settleNewChat(isExplicit) {
      explicitSelection.value = isExplicit
    },
  }
}
