/** The one step through which every change of the layout passes. */
import { nextTick } from 'vue'
import { terminalCacheKey, useTerminalCache } from '@/composables/useTerminalCache'
import { insertTab, type WorkbenchState, type WorkbenchTab } from '@/workbench'
import { activeWorkbenchDrag, cancelActiveWorkbenchDrag } from '@/workbench/drag'
import type { WorkbenchChat } from './chat-port'
import type { DeletedSessions } from './chat-sessions'
import type { ComposerFocus } from './composer-focus'
import type { FollowFrontChat } from './front-chat'
import type { LayoutState } from './layout-state'
import type { Persistence } from './persistence'
import type { UnsavedFiles } from './unsaved-files'

export interface CommitDeps {
  chat: Pick<WorkbenchChat, 'sessionId'>
  layout: LayoutState
  persistence: Persistence
  files: UnsavedFiles
  deleted: DeletedSessions
  followFrontChat: FollowFrontChat
  focus: ComposerFocus
}

export function createCommit({
  chat,
  layout,
  persistence,
  files,
  deleted,
  followFrontChat,
  focus,
}: CommitDeps) {
  const { ready, loadedBotId, workbench } = layout
  const { phase, persistWorkbench, allocateTab } = persistence

  /** Whether another tab may replace this preview tab: only while its file has no unsaved edits. */
  const canReplacePreview = (tabId: string) => !files.fileDirty.value[tabId]

  /** An empty layout with one chat: the selected session, or a new chat. */
  function buildEmptyWorkspaceFallbackState(
    state: WorkbenchState,
    botId: string,
    { forceDraft = false } = {},
  ): WorkbenchState {
    // A blank session id counts as none, and the tab then becomes a new chat.
    const selected = chat.sessionId?.trim() || null
    const isShown = !forceDraft && !deleted.isDeletedSessionForCurrentBot(selected)
    const tab: WorkbenchTab = {
      id: allocateTab(botId, 'chat', state).id,
      pinned: false,
      target: { kind: 'chat', sessionId: isShown ? selected : null },
    }
    return insertTab(state, tab, { preview: true, canReplacePreview })
  }

  // Gives the layout to use in place of an empty one, or null when `next` can stand: it has tabs,
  // no bot is ready, or persisting is suppressed. If a chat was among the removed tabs, the refill
  // is a new chat. Otherwise closing the chat of the selected session would bring that same
  // session straight back. Closing a last file may bring the selected session up.
  function refill(next: WorkbenchState, removed: readonly WorkbenchTab[]): WorkbenchState | null {
    const botId = loadedBotId.value
    if (!ready.value || phase.suppressPersist || !botId || Object.keys(next.tabs).length > 0) return null
    return buildEmptyWorkspaceFallbackState(next, botId, {
      forceDraft: removed.some(({ target }) => target.kind === 'chat'),
    })
  }

  // States are compared by identity, so a change that returns the same object ends here and
  // nothing is cleaned up or persisted. The new layout is set before the follow-up steps, and
  // persisting comes last.
  function commitWorkbench(next: WorkbenchState) {
    const before = workbench.value
    if (next === before) return
    // Tabs are matched by id in the flat record, so one that merely moved to another group does
    // not count as removed.
    const removed = Object.values(before.tabs).filter(({ id }) => !next.tabs[id])
    const refilled = refill(next, removed)
    workbench.value = refilled ?? next

    cleanUpAfter(removed)
    if (!phase.suppressPersist) followFrontChat()
    if (refilled) void focus.focusChatInputAfterEntry()
    persistWorkbench()
  }

  // Drops what is held for tabs that have left the layout: a drag still under way, the records
  // about their files, and the stored screen of a terminal.
  function cleanUpAfter(removed: readonly WorkbenchTab[]) {
    const drag = activeWorkbenchDrag.value
    const dragged = drag?.railTab?.tabId ?? drag?.detachedTabId
    // Read now and not inside the delayed call, because another bot may be loaded by the time that
    // runs.
    const botId = loadedBotId.value
    for (const { id, target } of removed) {
      if (id === dragged) cancelActiveWorkbenchDrag()
      files.forgetTab(id)
      // Wait until the pane has gone, since it stores its last screen then.
      if (target.kind === 'terminal' && botId) {
        void nextTick(() => useTerminalCache().deleteTerminalSnapshot(terminalCacheKey(botId, id)))
      }
    }
  }

  return { commitWorkbench, buildEmptyWorkspaceFallbackState, canReplacePreview }
}

export type Commit = ReturnType<typeof createCommit>
