/** The one step through which every change of the layout passes. */
import { nextTick } from 'vue'
import { terminalCacheKey, useTerminalCache } from '@/composables/useTerminalCache'
import { insertTab, isTabOf, type WorkbenchState, type WorkbenchTab } from '@/workbench'
import { activeWorkbenchDrag, cancelActiveWorkbenchDrag } from '@/workbench/drag'
import type { WorkbenchChat } from './chat-port'
import type { ChatSelectionSync } from './chat-selection'
import type { DeletedSessions } from './chat-sessions'
import type { ComposerFocus } from './composer-focus'
import { activeTabOf, type LayoutState } from './layout-state'
import type { Persistence } from './persistence'
import type { UnsavedFiles } from './unsaved-files'

export interface CommitDeps {
  chat: Pick<WorkbenchChat, 'sessionId' | 'hasExplicitSessionSelection'>
  layout: LayoutState
  persistence: Persistence
  files: UnsavedFiles
  deleted: DeletedSessions
  selection: ChatSelectionSync
  focus: ComposerFocus
}

export interface RefilledLayout {
  state: WorkbenchState
  explicitSelection: boolean
}

export function createCommit({ chat, layout, persistence, files, deleted, selection, focus }: CommitDeps) {
  const { ready, loadedBotId, workbench } = layout
  const { phase, persistWorkbench, allocateTab } = persistence

  /** Another tab may take the place of a preview tab whose file is saved. */
  const canReplacePreview = (tabId: string) => !files.fileDirty.value[tabId]

  /** An empty layout with one chat: the session that the person chose, or a new chat. */
  function buildEmptyWorkspaceFallbackState(
    state: WorkbenchState,
    botId: string,
    { forceDraft = false } = {},
  ): RefilledLayout {
    const explicitSelection = !forceDraft && chat.hasExplicitSessionSelection
    const selected = chat.sessionId?.trim() || null
    const isShown = explicitSelection && !deleted.isDeletedSessionForCurrentBot(selected)
    const tab: WorkbenchTab = {
      id: allocateTab(botId, 'chat', state).id,
      pinned: false,
      target: { kind: 'chat', sessionId: isShown ? selected : null, explicitSelection },
    }
    return { explicitSelection, state: insertTab(state, tab, { preview: true, canReplacePreview }) }
  }

  function refill(next: WorkbenchState, removed: readonly WorkbenchTab[]): RefilledLayout | null {
    const botId = loadedBotId.value
    if (!ready.value || phase.suppressPersist || !botId || Object.keys(next.tabs).length > 0) return null
    return buildEmptyWorkspaceFallbackState(next, botId, {
      forceDraft: removed.some(({ target }) => target.kind === 'chat'),
    })
  }

  /** `explicitSelection` overrides what the chat tab that becomes active says of itself. */
  function commitWorkbench(next: WorkbenchState, explicitSelection?: boolean) {
    const before = workbench.value
    if (next === before) return
    const formerlyActive = activeTabOf(before)
    const removed = Object.values(before.tabs).filter(({ id }) => !next.tabs[id])
    const refilled = refill(next, removed)
    const current = refilled?.state ?? next
    workbench.value = current

    cleanUpAfter(removed)
    if (!phase.suppressPersist) {
      selection.leaveClosedChats(removed, current, refilled !== null)
      const active = activeTabOf(current)
      if (active && active.id !== formerlyActive?.id && isTabOf(active, 'chat')) {
        selection.activateChatSession(active, refilled ? refilled.explicitSelection : explicitSelection)
      }
    }
    if (refilled) void focus.focusChatInputAfterEntry()
    persistWorkbench()
  }

  function cleanUpAfter(removed: readonly WorkbenchTab[]) {
    const drag = activeWorkbenchDrag.value
    const dragged = drag?.railTab?.tabId ?? drag?.detachedTabId
    const botId = loadedBotId.value
    for (const { id, target } of removed) {
      if (id === dragged) cancelActiveWorkbenchDrag()
      files.forgetTab(id)
      // The pane stores its last screen when it goes, which is after this.
      if (target.kind === 'terminal' && botId) {
        void nextTick(() => useTerminalCache().deleteTerminalSnapshot(terminalCacheKey(botId, id)))
      }
    }
  }

  return { commitWorkbench, buildEmptyWorkspaceFallbackState, canReplacePreview }
}

export type Commit = ReturnType<typeof createCommit>
