/**
 * Updates the tabs on events of the chat store. An event is ignored when it names another bot, or a tab that shows
 * something else by now.
 */
import { watch } from 'vue'
import { sessionTitle } from '@/utils/session-titles'
import { findGroupOfTab, keepOpenTab, parseWorkbenchState, type TabOf, updateTabTarget } from '@/workbench'
import type { ChatAlignment } from './chat-alignment'
import type { WorkbenchChat } from './chat-port'
import { chatTabForSession, isDraftChat, tabSessionId } from './chat-sessions'
import type { ChatTabs } from './chat-tabs'
import type { Commit } from './commit'
import type { ComposerFocus } from './composer-focus'
import type { FollowFrontChat } from './front-chat'
import type { LayoutState } from './layout-state'
import type { OpenTab } from './open-tabs'
import type { BotRecords } from './records'

export interface ChatSignalsDeps {
  chat: WorkbenchChat
  layout: LayoutState
  records: BotRecords
  followFrontChat: FollowFrontChat
  focus: ComposerFocus
  commit: Commit
  openTab: OpenTab
  chatTabs: ChatTabs
  alignment: ChatAlignment
}

// Change the tab before the chat store goes on, so that its view and the tab agree at each step.
const AT_ONCE = { flush: 'sync' } as const

export function followChatSignals({
  chat,
  layout: { workbench, activeId, activeBotId },
  records,
  followFrontChat,
  focus: { focusChatInputAfterEntry },
  commit: { commitWorkbench },
  openTab,
  chatTabs: { newChatTab, openSessionChatFromView },
  alignment,
}: ChatSignalsDeps) {
  function tabOf(signal: { botId: string; viewId: string }): TabOf<'chat'> | null {
    const tab = workbench.value.tabs[signal.viewId]
    return signal.botId === activeBotId() && tab?.target.kind === 'chat' ? (tab as TabOf<'chat'>) : null
  }

  /** The tab also notes the chat's name: after a look at another bot it is shown before the chats are listed. */
  const withSession = (tabId: string, sessionId: string, state = workbench.value) =>
    updateTabTarget(state, tabId, (target) => {
      if (target.kind !== 'chat') return target
      const fallbackTitle = sessionTitle(chat.knownSessionSummary(sessionId)) || target.fallbackTitle
      const isNoted = target.sessionId === sessionId && target.fallbackTitle === fallbackTitle
      return isNoted ? target : { ...target, sessionId, fallbackTitle }
    })

  /** The first message was answered after its bot was left, so the tab waits in the bot's stored layout. */
  function promoteStoredDraft({
    botId,
    viewId,
    sessionId,
  }: {
    botId: string
    viewId: string
    sessionId: string
  }) {
    const stored = parseWorkbenchState(records.ensureBotRecord(botId)?.workbench)
    if (!stored || !isDraftChat(stored.tabs[viewId])) return
    records.patchBotRecord(botId, { workbench: keepOpenTab(withSession(viewId, sessionId, stored), viewId) })
  }

  watch(
    () => chat.draftPromoted,
    (signal) => {
      if (!signal) return
      if (signal.botId !== activeBotId()) return promoteStoredDraft(signal)
      const tab = tabOf(signal)
      if (isDraftChat(tab)) commitWorkbench(withSession(tab.id, signal.sessionId))
    },
    AT_ONCE,
  )

  // A chat in which the user has written stays open.
  watch(
    () => chat.userSentInSession,
    (signal) => {
      const tab = signal && tabOf(signal)
      if (!tab) return
      const shown = tabSessionId(tab)
      if (shown !== signal.id && !(signal.wasDraft && shown === null)) return
      commitWorkbench(keepOpenTab(withSession(tab.id, signal.id), tab.id))
    },
  )

  watch(
    () => chat.draftViewRequested,
    (signal) => {
      const tab = signal && tabOf(signal)
      if (!tab || tabSessionId(tab) !== (signal.expectedSessionId?.trim() || null)) return
      const activate = signal.activate && tab.id === activeId.value
      const group = findGroupOfTab(workbench.value.root, tab.id)
      if (group?.previewTabId === tab.id) {
        chat.applyDraftViewRequest(signal)
        const target = { kind: 'chat', sessionId: null } as const
        commitWorkbench(updateTabTarget(workbench.value, tab.id, () => target))
        return
      }
      const draft = newChatTab(signal.botId, { sessionId: null })
      if (!openTab(draft, { groupId: group?.id, preview: true, activate })) return
      chat.applyDraftViewRequest({ ...signal, viewId: draft.id })
      if (activate) void focusChatInputAfterEntry()
    },
    AT_ONCE,
  )

  watch(
    () => chat.forkedSessionRequested,
    (signal) => {
      const tab = signal && tabOf(signal)
      if (!tab) return
      const { sessionId, expectedSessionId, activate } = signal
      const wasInFront = activate && chat.sessionId === expectedSessionId
      openSessionChatFromView({ ...signal, activate: activate && tab.id === activeId.value })
      if (wasInFront) followFrontChat(chatTabForSession(workbench.value, sessionId)?.id)
    },
    AT_ONCE,
  )

  watch(
    () => chat.deletedSession,
    (signal) => {
      if (signal) alignment.reconcileDeletedChatPanels(signal.botId)
    },
  )

  watch(
    () => chat.loadingChats,
    (loading) => {
      if (!loading) alignment.alignSelectionWithDock()
    },
  )
}
