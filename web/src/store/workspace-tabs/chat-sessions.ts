/** Which chat tab shows which session, and whether it is gone. */
import { isTabOf, type TabOf, type WorkbenchState, type WorkbenchTab } from '@/workbench'
import type { WorkbenchChat } from './chat-port'

export const chatTabsOf = (layout: WorkbenchState): TabOf<'chat'>[] =>
  Object.values(layout.tabs).filter((tab) => isTabOf(tab, 'chat'))

/** Null for a chat whose first message was not sent yet, and for tabs of other kinds. */
export const tabSessionId = (tab: WorkbenchTab | null | undefined): string | null =>
  (tab?.target.kind === 'chat' && tab.target.sessionId) || null

export const isDraftChat = (tab: WorkbenchTab | null | undefined): tab is TabOf<'chat'> =>
  tab?.target.kind === 'chat' && tabSessionId(tab) === null

export const chatTabForSession = (layout: WorkbenchState, sessionId: string) =>
  chatTabsOf(layout).find((tab) => tabSessionId(tab) === sessionId)

/** Lists and tabs may still name a session for a while after it was deleted. */
export const createDeletedSessions = (chat: Pick<WorkbenchChat, 'currentBotId' | 'isDeletedSession'>) => ({
  isDeletedSessionForCurrentBot: (sessionId: string | null): boolean =>
    !!chat.currentBotId && !!sessionId && chat.isDeletedSession(chat.currentBotId, sessionId),
})

export type DeletedSessions = ReturnType<typeof createDeletedSessions>
