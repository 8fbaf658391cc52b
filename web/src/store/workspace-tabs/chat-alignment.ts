/** From the chat to the layout: what the chat store selected shows in the active chat tab. */
import { findGroupOfTab, markPreviewTab, removeTab, updateTabTarget } from '@/workbench'
import type { WorkbenchChat } from './chat-port'
import type { ChatSelectionSync } from './chat-selection'
import {
  chatTabForSession,
  chatTabsOf,
  type DeletedSessions,
  isDraftChat,
  tabSessionId,
} from './chat-sessions'
import type { Commit } from './commit'
import type { LayoutState } from './layout-state'
import type { Persistence } from './persistence'

export interface ChatAlignmentDeps {
  chat: WorkbenchChat
  layout: LayoutState
  persistence: Persistence
  deleted: DeletedSessions
  selection: ChatSelectionSync
  commit: Commit
}

export function createChatAlignment({
  chat,
  layout,
  persistence,
  deleted,
  selection,
  commit: { commitWorkbench },
}: ChatAlignmentDeps) {
  const { ready, loadedBotId, workbench, activeTab, activeBotId } = layout

  /** Makes a draft tab say whether the person asked for it. */
  function setDraftFlag(tabId: string, explicitSelection: boolean) {
    commitWorkbench(
      updateTabTarget(workbench.value, tabId, (target) =>
        target.kind === 'chat' && target.explicitSelection !== explicitSelection
          ? { ...target, explicitSelection }
          : target,
      ),
    )
  }

  /** After a restore, and whenever the chat store has loaded its sessions. */
  function alignSelectionWithDock() {
    const tab = activeTab.value
    const selected = chat.sessionId?.trim() || null
    const isExplicit = chat.hasExplicitSessionSelection
    if (!activeBotId() || !tab || (selected && !isExplicit && chat.loadingChats)) return
    const isShown = selected !== null && chatTabForSession(workbench.value, selected) !== undefined

    if (tab.target.kind !== 'chat') {
      if (selected && !isShown) selection.resetComposer()
      return
    }
    chat.focusChatView(tab.id)
    const shown = tabSessionId(tab)
    if (shown) {
      if (shown !== selected) chat.selectSession(shown, { explicitSelection: false })
    } else if (selected && isExplicit && !isShown && !deleted.isDeletedSessionForCurrentBot(selected)) {
      const target = { kind: 'chat', sessionId: selected, explicitSelection: true } as const
      commitWorkbench(updateTabTarget(workbench.value, tab.id, () => target))
      chat.selectSession(selected, { explicitSelection: true })
    } else {
      setDraftFlag(tab.id, isExplicit)
      chat.selectDraft({ explicitSelection: isExplicit })
    }
  }

  function syncDraftChatExplicitSelection() {
    const tab = activeTab.value
    if (!activeBotId() || !isDraftChat(tab)) return
    setDraftFlag(tab.id, !chat.sessionId?.trim() && chat.hasExplicitSessionSelection)
  }

  /** Closes the tabs of deleted sessions. The tab whose first message failed goes back to the chat it was. */
  function reconcileDeletedChatPanels(botId: string | null = loadedBotId.value ?? chat.currentBotId) {
    if (!ready.value || !botId || botId !== loadedBotId.value) return
    const gone = deleted.ofBot(botId)
    if (gone.size === 0) return
    const latest = chat.deletedSession?.botId === botId ? chat.deletedSession : null
    const explicitSelection = chat.hasExplicitSessionSelection
    const activeId = activeTab.value?.id
    let next = workbench.value
    let isActiveEmptied = false
    for (const tab of chatTabsOf(next)) {
      const sessionId = tabSessionId(tab)
      if (!sessionId || !gone.has(sessionId)) continue
      if (latest?.id === sessionId && latest.composerScope === `${botId}:${tab.id}`) {
        next = updateTabTarget(next, tab.id, () => ({ kind: 'chat', sessionId: null, explicitSelection }))
        if (!findGroupOfTab(next.root, tab.id)?.previewTabId) next = markPreviewTab(next, tab.id)
        isActiveEmptied ||= tab.id === activeId
      } else {
        next = removeTab(next, tab.id)
      }
    }
    commitWorkbench(next)
    if (isActiveEmptied && !persistence.phase.suppressPersist) chat.selectDraft({ explicitSelection })
  }

  return { alignSelectionWithDock, syncDraftChatExplicitSelection, reconcileDeletedChatPanels }
}

export type ChatAlignment = ReturnType<typeof createChatAlignment>
