/** Stands in for the chat store until that is there: the window's selection, without bots, lists and signals. */
import { useChatSelectionStore } from '../chat-selection'
import type { WorkbenchChat } from './chat-port'

export function useSelectionOnlyChat(): WorkbenchChat {
  const selection = useChatSelectionStore()
  return {
    get currentBotId() {
      return selection.currentBotId
    },
    get sessionId() {
      return selection.sessionId
    },
    get hasExplicitSessionSelection() {
      return selection.explicitSelection
    },
    bots: [],
    loadingChats: false,
    draftPromoted: null,
    userSentInSession: null,
    draftViewRequested: null,
    forkedSessionRequested: null,
    deletedSession: null,
    focusChatView() {},
    selectSession: (id, options) => selection.setSession(id, { explicitSelection: true, ...options }),
    selectDraft: (options) => selection.setSession(null, options),
    resetToEmptyComposer: (options) => selection.setSession(null, options),
    applyDraftViewRequest() {},
    isSessionTentative: () => false,
    knownSessionSummary: () => null,
  }
}
