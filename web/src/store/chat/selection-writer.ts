/** The chat that is selected in this window. It follows the workbench's tabs, and only this file writes it. */
import type { ChatSelection, StoredSelection } from './types'

export interface SelectionWriter extends ChatSelection {
  showSession: (id: string) => void
  showNewChat: () => void
}

export function createSelectionWriter({ currentBotId, sessionId }: StoredSelection): SelectionWriter {
  return {
    currentBotId,
    sessionId,
    showSession(id) {
      sessionId.value = id
    },
    showNewChat() {
      sessionId.value = null
    },
  }
}
