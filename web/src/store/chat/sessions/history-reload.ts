/*
 * Replaces the loaded page of a bot's sessions with a fresh one and forgets the open sessions that
 * the server no longer has. It marks the views stale first, then loads the list, then asks for
 * each open session by itself, since one that is missing from the first page may still exist.
 * Answers count only while user and bot are unchanged.
 */
import { renderI18nMessage } from '@/i18n/catalogs'
import type { ChatApi } from '../limited-reads'
import type { ChatSelection, ReportApiError, UserScopeGeneration } from '../types'
import type { ChatViewRegistry } from '../views/view-registry'
import type { SessionActions } from './session-actions'
import { isSessionGone } from './session-gone'
import type { SessionList } from './session-list'
import type { WorkdirSessions } from './workdir-sessions'

export interface HistoryReloadDeps {
  selection: Pick<ChatSelection, 'currentBotId'>
  api: Pick<ChatApi, 'fetchSession' | 'fetchSessions'>
  sessions: Pick<SessionList, 'replaceSessions' | 'sessionsCursor'>
  workdirSessions: Pick<WorkdirSessions, 'reload'>
  chatViews: Pick<ChatViewRegistry, 'entries' | 'markAllSessionsStale'>
  actions: Pick<SessionActions, 'forgetSession'>
  userScopeGeneration: UserScopeGeneration
  reportApiError: ReportApiError
}

/** Reloads a bot's chats after all of them were replaced, as by a restored backup: no loaded page is valid then. */
export function createHistoryReload(deps: HistoryReloadDeps) {
  const { selection, api, sessions, workdirSessions, chatViews, actions, userScopeGeneration } = deps

  async function isGone(botId: string, sessionId: string) {
    try {
      await api.fetchSession(botId, sessionId)
      return false
    } catch (failure) {
      // A failure that isSessionGone does not recognise counts as still there, so a passing error
      // does not make an open chat disappear.
      return isSessionGone(failure)
    }
  }

  return async function reloadHistory(botId: string) {
    const isSameUser = userScopeGeneration.begin()
    const isCurrent = () => isSameUser() && selection.currentBotId.value === botId
    // Comes before the check, so views of a bot that is not selected go stale too, though nothing
    // is fetched for it.
    chatViews.markAllSessionsStale(botId)
    if (!isCurrent()) return
    workdirSessions.reload()
    try {
      const page = await api.fetchSessions(botId)
      if (!isCurrent()) return
      sessions.replaceSessions(page.items)
      sessions.sessionsCursor.value = page.nextCursor
    } catch (failure) {
      if (isCurrent()) deps.reportApiError(failure, renderI18nMessage('chat.sessionsLoadFailed'))
    }
    for (const { botId: owner, sessionId } of chatViews.entries()) {
      // isCurrent comes last because the user or the bot may change during the request before it.
      if (owner === botId && sessionId && (await isGone(botId, sessionId)) && isCurrent())
        actions.forgetSession(botId, sessionId)
    }
  }
}
