/** The chat that is selected in this window. It follows the workbench's tabs, and only this file writes it. */
import type { ChatSelection, StoredSelection } from './types'

export interface NewChatChoice {
  /** The user asked for this new chat, or chose who answers in it. */
  explicitSelection?: boolean
  /** The user wants to see a new chat. Defaults to `explicitSelection`. */
  draftIntent?: boolean
}

export interface SelectionWriter extends ChatSelection {
  /** `explicitSelection` defaults to that of the chat before. */
  showSession: (id: string, explicitSelection?: boolean) => void
  showNewChat: (choice?: NewChatChoice) => void
  /** Records whether the user has decided on the new chat in front. */
  settleNewChat: (explicitSelection: boolean) => void
}

export function createSelectionWriter({
  currentBotId,
  sessionId,
  explicitSelection,
  draftIntent,
}: StoredSelection): SelectionWriter {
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
