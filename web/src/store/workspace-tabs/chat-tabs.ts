/** Opens chats: a session, a new chat, or whatever chat there is. */
import {
  activateTab,
  type ChatTabTarget,
  type DropZone,
  findGroup,
  findGroupOfTab,
  findRightNeighborOfSpatialFirst,
  findSpatialFirstGroupId,
  type GroupNode,
  keepOpenTab,
  listGroups,
  moveTabToGroup,
  resolveTargetGroup,
  splitGroupWithTab,
  type TabOf,
  updateTabTarget,
  type WorkbenchTab,
} from '@/workbench'
import type { WorkbenchChat } from './chat-port'
import {
  chatTabForSession,
  chatTabsOf,
  type DeletedSessions,
  isDraftChat,
  tabSessionId,
} from './chat-sessions'
import type { Commit } from './commit'
import type { ComposerFocus } from './composer-focus'
import type { LayoutState } from './layout-state'
import type { OpenTab } from './open-tabs'
import type { Persistence } from './persistence'

export interface SessionToOpen {
  sessionId: string
  /** What the opener knows of the session's title. */
  title?: string | null
}

export interface OpenSessionOptions extends SessionToOpen {
  activate?: boolean
  groupId?: string | null
  /** Only a tab of that group counts as showing the session. */
  groupLocal?: boolean
}

export interface OpenSessionFromViewOptions extends SessionToOpen {
  /** The chat tab from which the session is opened. */
  viewId: string
  /** What that tab must still show: a session, or with null a new chat. */
  expectedSessionId?: string | null
  activate?: boolean
}

export interface FocusSessionTabOptions {
  fallbackTitle?: string
  activate?: boolean
  keepOpen?: boolean
  moveTo?: { groupId: string; zone: DropZone; insertIndex?: number }
  /** The tab showed another chat, so its title says nothing of this one. */
  replaceTarget?: boolean
}

export interface ChatTabsDeps {
  chat: WorkbenchChat
  layout: LayoutState
  persistence: Persistence
  deleted: DeletedSessions
  focus: ComposerFocus
  commit: Commit
  openTab: OpenTab
}

export function createChatTabs({
  chat,
  layout: { workbench, isMobile, activeBotId },
  persistence: { allocateTab },
  deleted: { isDeletedSessionForCurrentBot },
  focus: { focusChatInputAfterEntry },
  commit: { commitWorkbench },
  openTab,
}: ChatTabsDeps) {
  /** What can be opened now: the bot, the session and its title. Null when there is nothing to open. */
  function readRequest({ sessionId, title }: SessionToOpen) {
    const botId = activeBotId()
    const session = sessionId.trim()
    if (!botId || !session || isDeletedSessionForCurrentBot(session)) return null
    return { botId, session, title: title?.trim() || undefined }
  }

  function newChatTab(botId: string, target: Omit<ChatTabTarget, 'kind'>): WorkbenchTab {
    return { id: allocateTab(botId, 'chat').id, pinned: false, target: { kind: 'chat', ...target } }
  }

  /** Lets a chat tab show a session and brings it forward, in one change. */
  function focusExistingSessionTab(tab: TabOf<'chat'>, sessionId: string, options: FocusSessionTabOptions) {
    const { activate = true, keepOpen, moveTo, replaceTarget } = options
    const fallbackTitle = options.fallbackTitle ?? (replaceTarget ? undefined : tab.target.fallbackTitle)
    const target: ChatTabTarget = { kind: 'chat', sessionId, fallbackTitle }

    let next = updateTabTarget(workbench.value, tab.id, () => target)
    if (keepOpen) next = keepOpenTab(next, tab.id)
    if (moveTo) next = moveTabToGroup(next, tab.id, moveTo.groupId, moveTo.zone, moveTo.insertIndex)
    if (activate) next = activateTab(next, tab.id)
    commitWorkbench(next)
  }

  /** The group in which a session opens. Without a named group, the compact shell takes one that holds a chat. */
  function groupForSession(groupId: string | null | undefined): GroupNode {
    const { root } = workbench.value
    const active = resolveTargetGroup(workbench.value)
    const named = findGroup(root, groupId)
    if (named || !isMobile.value) return named ?? active
    const holdsChat = ({ tabIds }: GroupNode) =>
      tabIds.some((id) => workbench.value.tabs[id]?.target.kind === 'chat')
    return holdsChat(active) ? active : (listGroups(root).find(holdsChat) ?? active)
  }

  function openSessionChat(options: OpenSessionOptions) {
    const request = readRequest(options)
    if (!request) return
    const { botId, session, title } = request
    const { activate = true, groupId, groupLocal } = options
    if (activate) void focusChatInputAfterEntry()

    const state = workbench.value
    const existing =
      groupLocal && groupId
        ? chatTabsOf(state).find(
            (tab) => tabSessionId(tab) === session && findGroupOfTab(state.root, tab.id)?.id === groupId,
          )
        : chatTabForSession(state, session)
    if (existing) {
      focusExistingSessionTab(existing, session, { fallbackTitle: title, activate })
      return
    }
    const group = groupForSession(groupId)
    const preview = chatTabsOf(state).find(({ id }) => id === group.previewTabId)
    // A chat that opens in the background must not replace the preview tab that is on screen.
    const isFree = activate || group.activeTabId !== preview?.id
    if (preview && isFree && !isDeletedSessionForCurrentBot(tabSessionId(preview))) {
      focusExistingSessionTab(preview, session, {
        fallbackTitle: title,
        activate,
        replaceTarget: true,
      })
      return
    }
    const tab = newChatTab(botId, { sessionId: session, fallbackTitle: title })
    openTab(tab, { groupId: group.id, preview: true, activate })
  }

  /** Brings forward the tab that shows the session, as one that stays. */
  function focusShownSession(session: string, title: string | undefined): boolean {
    const existing = chatTabForSession(workbench.value, session)
    if (!existing) return false
    focusExistingSessionTab(existing, session, {
      fallbackTitle: title,
      keepOpen: true,
    })
    return true
  }

  function openSessionChatPinned({ groupId, ...wanted }: SessionToOpen & { groupId?: string | null }) {
    const request = readRequest(wanted)
    if (!request) return
    const { botId, session, title } = request
    if (!focusShownSession(session, title)) {
      const tab = newChatTab(botId, { sessionId: session, fallbackTitle: title })
      openTab(tab, { groupId })
    }
    void focusChatInputAfterEntry()
  }

  /** Shows a session beside the chat that led to it, unless that tab has gone on to something else. */
  function openSessionChatFromView({ viewId, expectedSessionId, ...options }: OpenSessionFromViewOptions) {
    const origin = workbench.value.tabs[viewId]
    const group = findGroupOfTab(workbench.value.root, viewId)
    if (!group || origin?.target.kind !== 'chat') return
    if (expectedSessionId !== undefined && (expectedSessionId?.trim() || null) !== tabSessionId(origin))
      return
    openSessionChat({ ...options, groupId: group.id, groupLocal: true })
  }

  /** A subagent's session opens beside the main chat, so that both can be followed. */
  function openSubagentSession(wanted: SessionToOpen) {
    const request = readRequest(wanted)
    if (!request) return
    const { botId, session, title } = request
    if (focusShownSession(session, title)) return
    const state = workbench.value
    const first = findSpatialFirstGroupId(state.root)
    if (isMobile.value || !findGroup(state.root, first)?.tabIds.length) return openSessionChatPinned(wanted)
    const tab = newChatTab(botId, { sessionId: session, fallbackTitle: title })
    const neighbor = findRightNeighborOfSpatialFirst(state.root)
    if (neighbor) openTab(tab, { groupId: neighbor })
    else commitWorkbench(splitGroupWithTab(state, first, 'right', tab))
  }

  function openDraftChat({ groupId }: { groupId?: string | null } = {}) {
    const botId = activeBotId()
    if (!botId) return
    void focusChatInputAfterEntry()
    const state = workbench.value
    const inGroup = (tab: WorkbenchTab) => !groupId || findGroupOfTab(state.root, tab.id)?.id === groupId
    const drafts = chatTabsOf(state).filter((tab) => isDraftChat(tab) && inGroup(tab))
    const draft = drafts.find((tab) => !chat.firstSendFor({ botId, viewId: tab.id }))
    if (!draft) {
      // The others have their first message on its way, and are no new chats any more.
      for (const { id } of drafts) commitWorkbench(keepOpenTab(workbench.value, id))
      const tab = newChatTab(botId, { sessionId: null })
      openTab(tab, { groupId, preview: true })
      return
    }
    commitWorkbench(activateTab(state, draft.id))
  }

  /** Opens another new chat, and leaves what is in front there. Returns the id of its tab. */
  function openDraftBehind(): string | undefined {
    const botId = activeBotId()
    if (!botId) return undefined
    const tab = newChatTab(botId, { sessionId: null })
    return openTab(tab, { activate: false }) ? tab.id : undefined
  }

  /** Brings a chat forward: the selected one, else any, else a new one. */
  function activateChatPanel() {
    const botId = activeBotId()
    if (!botId) return
    const state = workbench.value
    const selected = chat.sessionId?.trim() || null
    if (selected && !isDeletedSessionForCurrentBot(selected)) {
      const shown = chatTabForSession(state, selected)
      if (shown) return commitWorkbench(activateTab(state, shown.id))
      return openSessionChatPinned({ sessionId: selected })
    }
    const [first] = chatTabsOf(state)
    if (first) commitWorkbench(activateTab(state, first.id))
    else openTab(newChatTab(botId, { sessionId: null }))
  }

  return {
    newChatTab,
    focusExistingSessionTab,
    openSessionChat,
    openSessionChatPinned,
    openSessionChatFromView,
    openSubagentSession,
    openDraftChat,
    openDraftBehind,
    activateChatPanel,
  }
}

export type ChatTabs = ReturnType<typeof createChatTabs>
