/** Closes tabs. One whose file has unsaved edits waits until the user has decided on it. */
import { computed } from 'vue'
import { activateTab, findGroup, keepOpenTab, removeTab, type WorkbenchState } from '@/workbench'
import { saveInputDraft } from '../chat/input-drafts'
import { isDraftChat } from './chat-sessions'
import type { Commit } from './commit'
import type { LayoutState } from './layout-state'
import type { UnsavedFiles } from './unsaved-files'

export type CloseDecision = 'cancel' | 'discard' | 'save'

export function createClosing(
  { ready, loadedBotId, workbench }: LayoutState,
  files: UnsavedFiles,
  { commitWorkbench }: Commit,
  resolveTabTitle: (tabId: string) => string,
) {
  const { fileDirty, closeQueue } = files

  /** The head of the queue, about which the user is asked. */
  const pendingClose = computed(() => {
    const [panelId] = closeQueue.value
    return panelId === undefined ? null : { panelId, title: resolveTabTitle(panelId) }
  })

  /** Removes a tab. A new chat that is the only tab stays, since another new chat would take its place. */
  function withoutTab(state: WorkbenchState, tabId: string): WorkbenchState {
    const isLastDraft = Object.keys(state.tabs).length === 1 && isDraftChat(state.tabs[tabId])
    return isLastDraft ? state : removeTab(state, tabId)
  }

  function setFileDirty(tabId: string, dirty: boolean, botId?: string | null) {
    const owner = botId?.trim()
    if ((owner && owner !== loadedBotId.value) || dirty === Boolean(fileDirty.value[tabId])) return
    files.markDirty(tabId, dirty)
    if (dirty && ready.value) commitWorkbench(keepOpenTab(workbench.value, tabId))
  }

  /** Closes tabs at once, with whatever is unsaved in them. */
  function closeNow(tabIds: readonly string[]) {
    const { tabs } = workbench.value
    const botId = loadedBotId.value!
    commitWorkbench(tabIds.reduce(withoutTab, workbench.value))
    const closed = tabIds.filter((id) => !workbench.value.tabs[id])
    // A chat that exists keeps its half-typed message. The one of a new chat would turn up in the next.
    for (const id of closed.filter((id) => isDraftChat(tabs[id])))
      saveInputDraft({ key: `${botId}:${id}`, botId, sessionId: '' }, { text: '' })
  }

  function closeTab(tabId: string) {
    if (ready.value) closeNow([tabId])
  }

  const requestCloseTab = (tabId: string) => requestCloseTabs([tabId])

  function requestCloseTabs(tabIds: readonly string[]) {
    if (!ready.value) return
    const open = [...new Set(tabIds)].filter((id) => workbench.value.tabs[id])
    const unsaved = open.filter((id) => fileDirty.value[id])
    closeNow(open.filter((id) => !fileDirty.value[id]))
    const waiting = unsaved.filter((id) => workbench.value.tabs[id] && !closeQueue.value.includes(id))
    if (waiting.length > 0) closeQueue.value = [...closeQueue.value, ...waiting]
  }

  /** The tabs of a group that close together. Pinned tabs close only one by one. */
  const unpinnedIn = (groupId: string) => {
    const tabIds = findGroup(workbench.value.root, groupId)?.tabIds ?? []
    return tabIds.filter((id) => !workbench.value.tabs[id]?.pinned)
  }
  const closeAllTabsInGroup = (groupId: string) => requestCloseTabs(unpinnedIn(groupId))
  const closeOtherTabs = (groupId: string, keptTabId: string) =>
    requestCloseTabs(unpinnedIn(groupId).filter((id) => id !== keptTabId))

  function closeTabsToRight(groupId: string, tabId: string) {
    const tabIds = findGroup(workbench.value.root, groupId)?.tabIds ?? []
    const index = tabIds.indexOf(tabId)
    if (index < 0) return
    requestCloseTabs(unpinnedIn(groupId).filter((id) => tabIds.indexOf(id) > index))
  }

  async function resolvePendingClose(decision: CloseDecision) {
    const [tabId] = closeQueue.value
    if (tabId === undefined) return
    if (decision === 'cancel') {
      closeQueue.value = []
      return
    }
    if (decision === 'save') {
      const isSaved = await save(tabId)
      if (isSaved === null) return
      if (isSaved) closeTab(tabId)
    } else closeTab(tabId)
    files.leaveCloseQueue(tabId)
  }

  /**
   * Saves a tab's file. Resolves to null when the answer is too late: another bot is shown, or the queue has moved on.
   */
  async function save(tabId: string): Promise<boolean | null> {
    const botId = loadedBotId.value
    const saver = files.saveHandlerOf(tabId)
    if (saver?.botId && botId && saver.botId !== botId) return false
    // Only a pane can save its file. Without one the file has not loaded: bring the tab forward, which shows why.
    if (!saver) commitWorkbench(activateTab(workbench.value, tabId))
    const isSaved = saver ? await saver.handler() : false
    const isCurrent = ready.value && loadedBotId.value === botId && closeQueue.value[0] === tabId
    return isCurrent ? isSaved : null
  }

  return {
    pendingClose,
    setFileDirty,
    closeTab,
    requestCloseTab,
    requestCloseTabs,
    closeOtherTabs,
    closeTabsToRight,
    closeAllTabsInGroup,
    resolvePendingClose,
  }
}
