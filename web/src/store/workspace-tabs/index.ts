/**
 * The workbench: for the window's bot, which tabs are open, where they stand and which is shown. It is the only one
 * that writes a layout. Each change is worked out by the pure functions of `@/workbench` and then passes through
 * one commit step, which cleans up, keeps the chat's selection in step and stores the result.
 */
import { defineStore } from 'pinia'
import { resolveWorkbenchTabTitle } from '@/workbench/titles'
import { useChatStore } from '../chat-list'
import { createChatAlignment } from './chat-alignment'
import type { WorkbenchChat } from './chat-port'
import { createDeletedSessions } from './chat-sessions'
import { followChatSignals } from './chat-signals'
import { createChatTabs } from './chat-tabs'
import { createClosing } from './closing'
import { createCommit } from './commit'
import { createComposerFocus } from './composer-focus'
import { createDrops } from './drops'
import { createFileTabs } from './file-tabs'
import { createFrontChatFollower } from './front-chat'
import { createLayoutState } from './layout-state'
import { createTabOpener } from './open-tabs'
import { createTabPermissions } from './permissions'
import { createPersistence } from './persistence'
import { createBotRecords } from './records'
import { createRestore } from './restore'
import { createSidebar } from './sidebar'
import { createSplitGroup } from './split-group'
import { createTabActions } from './tab-actions'
import { createToolTabs } from './tool-tabs'
import { createUnsavedFiles } from './unsaved-files'

export type { WorkbenchChat } from './chat-port'
export type { FileTreePlace, SidebarView } from './sidebar'
export type { SplitDirection } from './split-group'
export type { EditorPlace, UnsavedText } from './unsaved-files'

export const useWorkspaceTabsStore = defineStore('workspace-tabs', () => createWorkspaceTabs(useChatStore()))

function createWorkspaceTabs(chat: WorkbenchChat) {
  const layout = createLayoutState(chat)
  const permissions = createTabPermissions(chat)
  const deleted = createDeletedSessions(chat)
  const records = createBotRecords()
  const persistence = createPersistence(layout, records)
  const files = createUnsavedFiles(layout)
  const focus = createComposerFocus(chat, layout)
  const followFrontChat = createFrontChatFollower({ chat, layout, deleted })
  const commit = createCommit({ chat, layout, persistence, files, deleted, followFrontChat, focus })
  const openTab = createTabOpener(layout, commit)
  const chatTabs = createChatTabs({ chat, layout, persistence, deleted, focus, commit, openTab })
  const toolTabs = createToolTabs(layout, persistence, commit, permissions, openTab)
  const alignment = createChatAlignment({ chat, layout, deleted, followFrontChat, commit })
  const sidebar = createSidebar(layout, permissions)
  followChatSignals({ chat, layout, records, followFrontChat, focus, commit, openTab, chatTabs, alignment })
  const restore = createRestore({
    chat,
    layout,
    records,
    permissions,
    persistence,
    files,
    focus,
    commit,
    alignment,
  })

  function resolveTabTitle(tabId: string): string {
    const tab = layout.workbench.value.tabs[tabId]
    return tab ? resolveWorkbenchTabTitle(tab.target, chat) : tabId
  }

  function requestChatInputFocus() {
    if (layout.activeTab.value?.target.kind !== 'chat') chatTabs.activateChatPanel()
    focus.focusActiveTab()
  }

  return {
    ready: layout.ready,
    loadedBotId: layout.loadedBotId,
    workbench: layout.workbench,
    activeGroupId: layout.activeGroupId,
    activeId: layout.activeId,
    spatialFirstGroupId: layout.spatialFirstGroupId,
    activePanelIsChat: layout.activePanelIsChat,
    isMobile: layout.isMobile,
    panelDragging: layout.panelDragging,
    mountWorkspace: restore.mountWorkspace,
    unmountWorkspace: restore.unmountWorkspace,
    resetBot: restore.resetBot,
    /** Whether the user may open tabs of a kind for the window's bot. */
    mayOpen: permissions.isKindAllowed,

    ...createTabActions(layout, commit),
    ...createFileTabs(layout, files, commit, permissions, openTab),
    ...createDrops({ layout, permissions, deleted, focus, commit, chatTabs }),
    openTerminal: toolTabs.openTerminal,
    openBrowser: toolTabs.openBrowser,
    openBrowserAt: toolTabs.openBrowserAt,
    openDisplay: toolTabs.openDisplay,
    openSchedule: toolTabs.openSchedule,
    adoptSchedule: toolTabs.adoptSchedule,
    updateTerminalTitle: toolTabs.updateTerminalTitle,
    updateBrowserAddress: toolTabs.updateBrowserAddress,
    updateScheduleTitle: toolTabs.updateScheduleTitle,
    splitGroup: createSplitGroup({ layout, records, permissions, commit, chatTabs, focus, toolTabs }),
    resolveTabTitle,

    openSessionChat: chatTabs.openSessionChat,
    openSessionChatPinned: chatTabs.openSessionChatPinned,
    openSessionChatFromView: chatTabs.openSessionChatFromView,
    openSubagentSession: chatTabs.openSubagentSession,
    openDraftChat: chatTabs.openDraftChat,
    openDraftBehind: chatTabs.openDraftBehind,
    activateChatPanel: chatTabs.activateChatPanel,
    pendingChatInputFocus: focus.pendingChatInputFocus,
    requestChatInputFocus,

    fileDirty: files.fileDirty,
    dirtyFileCount: files.dirtyFileCount,
    hasUnsavedFiles: files.hasUnsavedFiles,
    hasUnsavedFilesAnywhere: files.hasUnsavedFilesAnywhere,
    registerFileSaveHandler: files.registerFileSaveHandler,
    unregisterFileSaveHandler: files.unregisterFileSaveHandler,
    keepUnsavedText: files.keepUnsavedText,
    unsavedText: files.unsavedText,
    editorPlaceOf: files.editorPlaceOf,
    ...createClosing(layout, files, commit, resolveTabTitle),

    ...sidebar,
  }
}
