/** From the layout to the chat: the session of the active chat tab is the one that the chat store selects. */
import { type TabOf, type WorkbenchState, type WorkbenchTab } from '@/workbench'
import type { WorkbenchChat } from './chat-port'
import { chatTabForSession, chatTabsOf, type DeletedSessions, tabSessionId } from './chat-sessions'
import { activeTabOf } from './layout-state'

export function createChatSelection(
  chat: WorkbenchChat,
  { isDeletedSessionForCurrentBot }: Pick<DeletedSessions, 'isDeletedSessionForCurrentBot'>,
) {
  /** A chat tab became the active one. The tab says how its chat was chosen, unless the caller knows better. */
  function activateChatSession(tab: TabOf<'chat'>, explicitSelection?: boolean) {
    const sessionId = tabSessionId(tab)
    if (isDeletedSessionForCurrentBot(sessionId)) return
    chat.focusChatView(tab.id)
    if (sessionId) {
      chat.selectSession(sessionId, { explicitSelection: explicitSelection ?? tab.target.explicitSelection })
    } else {
      const wasChosen = chat.hasExplicitSessionSelection || tab.target.explicitSelection
      chat.selectDraft({ explicitSelection: explicitSelection ?? wasChosen })
    }
  }

  function resetComposer() {
    chat.resetToEmptyComposer({
      clearPendingExternalAgent: false,
      explicitSelection: false,
      draftIntent: false,
    })
  }

  /** Chat tabs were closed: a session that nothing shows any more isn't selected either. */
  function leaveClosedChats(removed: readonly WorkbenchTab[], layout: WorkbenchState, wasRefilled: boolean) {
    if (!removed.some(({ target }) => target.kind === 'chat')) return
    if (chatTabsOf(layout).length === 0) {
      chat.selectDraft({ explicitSelection: false })
      return
    }
    const selected = chat.sessionId?.trim()
    const lostSelected =
      selected &&
      removed.some((tab) => tabSessionId(tab) === selected) &&
      !chatTabForSession(layout, selected)
    if (!wasRefilled && lostSelected && activeTabOf(layout)?.target.kind !== 'chat') resetComposer()
  }

  return { activateChatSession, resetComposer, leaveClosedChats }
}

export type ChatSelectionSync = ReturnType<typeof createChatSelection>
