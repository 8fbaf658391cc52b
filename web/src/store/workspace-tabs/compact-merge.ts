/** Joins what was opened in the compact shell with the layout that waited for the window to become wide. */
import { activateTab, insertTab, type WorkbenchState, type WorkbenchTab } from '@/workbench'
import { chatTabForSession, isDraftChat, tabSessionId } from './chat-sessions'
import { activeTabOf } from './layout-state'

export interface MergedLayout {
  state: WorkbenchState
  /** The tab that was shown when the window became wide. */
  activeTabId: string | null
}

export function mergeCompactLayout(stored: WorkbenchState, compact: WorkbenchState): MergedLayout {
  const active = activeTabOf(compact)
  const tabs = Object.values(compact.tabs)
  if (tabs.length === 1 && isDraftChat(tabs[0])) return { state: stored, activeTabId: null }

  let state = stored
  let activeTabId: string | null = null
  for (const tab of tabs) {
    const isActive = tab === active
    if (isDraftChat(tab) && !isActive) continue
    const match = matchIn(stored, tab)
    if (isActive) activeTabId = match?.id ?? tab.id
    if (!match) state = insertTab(state, tab, { activate: isActive })
  }
  return { state: activeTabId === null ? state : activateTab(state, activeTabId), activeTabId }
}

function matchIn(stored: WorkbenchState, tab: WorkbenchTab): WorkbenchTab | undefined {
  const sessionId = tabSessionId(tab)
  return (
    stored.tabs[tab.id] ??
    (sessionId ? chatTabForSession(stored, sessionId) : undefined) ??
    Object.values(stored.tabs).find(
      ({ target }) => target.kind === 'display' && tab.target.kind === 'display',
    )
  )
}
