/** Which chat tab shows which session, and which sessions are gone. */
import { isTabOf, type TabOf, type WorkbenchState, type WorkbenchTab } from '@/workbench'
import type { WorkbenchChat } from './chat-port'

export const chatTabsOf = (layout: WorkbenchState): TabOf<'chat'>[] =>
  Object.values(layout.tabs).filter((tab) => isTabOf(tab, 'chat'))

/** Null for a chat whose first message was not sent yet, and for tabs of other kinds. */
export const tabSessionId = (tab: WorkbenchTab | null | undefined): string | null =>
  (tab?.target.kind === 'chat' && tab.target.sessionId?.trim()) || null

export const isDraftChat = (tab: WorkbenchTab | null | undefined): tab is TabOf<'chat'> =>
  tab?.target.kind === 'chat' && tabSessionId(tab) === null

export const chatTabForSession = (layout: WorkbenchState, sessionId: string) =>
  chatTabsOf(layout).find((tab) => tabSessionId(tab) === sessionId)

/** The sessions that were deleted while this page lives: lists and tabs may still name them for a while. */
export function createDeletedSessions(chat: Pick<WorkbenchChat, 'currentBotId' | 'deletedSession'>) {
  const byBot = new Map<string, Set<string>>()

  const ofBot = (botId: string): ReadonlySet<string> => byBot.get(botId) ?? new Set()

  function add(botId: string, sessionId: string) {
    byBot.set(botId, new Set(byBot.get(botId)).add(sessionId))
  }

  function isDeletedSessionForCurrentBot(sessionId: string | null): boolean {
    const botId = chat.currentBotId?.trim()
    if (!botId || !sessionId) return false
    const latest = chat.deletedSession
    return (latest?.botId === botId && latest.id === sessionId) || ofBot(botId).has(sessionId)
  }

  return { ofBot, add, isDeletedSessionForCurrentBot }
}

export type DeletedSessions = ReturnType<typeof createDeletedSessions>
