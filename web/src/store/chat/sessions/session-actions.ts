/*
 * Carries out deleting, renaming and forking of sessions against the server and brings the local
 * store in line with the result. Deletions of every kind end in `dropSession`, which clears the
 * traces of a session and touches the list and the selection only if its bot is still selected.
 * Tabs are not changed directly: two signals announce a deleted session and a finished fork. Since
 * the bot or the user can change during a request, a fork checks both again after each wait before
 * it writes anything.
 */
import type { CommandEventRegistry } from '../send/command-events'
import { madeOnce } from '@/lib/api-error'
import { asRecord, trimmedText } from '@/utils/records'
import type { ExternalAgentController } from '../external-agent-controller'
import type { SelectionWriter } from '../selection-writer'
import type { ChatApi } from '../limited-reads'
import type { RuntimeAbortController } from '../runtime/runtime-abort'
import type { ChatRefreshCoordinator } from './list-refresh'
import type { SessionList } from './session-list'
import { createSignal } from '../signal'
import type {
  ChatViewTargetInput,
  ReportApiError,
  SessionSummary,
  Signal,
  UnreadSessions,
  UserScopeGeneration,
} from '../types'
import type { ChatTargets } from '../views/chat-targets'
import type { ChatViewRegistry } from '../views/view-registry'
import { type ChatViews, UNBOUND_BOT_ID } from '../views/views'
import { failureMessage } from '../messages'

export interface DeletedSession {
  id: string
  botId: string
  /** The composer that returns to an empty draft, instead of its tab being closed. */
  composerScope?: string
  /** The session was deleted elsewhere: its tabs become new chats if they hold a message. */
  isGoneElsewhere?: boolean
}

export interface ForkedSession {
  botId: string
  viewId: string
  /**
   * The session that was forked, so that a receiver can tell whether the view still shows it.
   */
  expectedSessionId: string
  sessionId: string
  title: string
  /**
   * Whether the view was the focused one when the fork was started.
   */
  activate: boolean
}

export interface SessionActionsDeps {
  selection: Pick<SelectionWriter, 'currentBotId' | 'sessionId' | 'showNewChat'>
  views: Pick<
    ChatViews,
    | 'normalizeTarget'
    | 'isFocusedTarget'
    | 'chatView'
    | 'isChatViewStreaming'
    | 'focusedViewId'
    | 'clearHistoryView'
    | 'fetchSessionWindow'
    | 'sessionTranscript'
  >
  chatViews: Pick<ChatViewRegistry, 'prune'>
  targets: Pick<ChatTargets, 'readOnlyFor' | 'canForkFor'>
  sessions: Pick<
    SessionList,
    | 'markSessionDeleted'
    | 'removeSessionFromList'
    | 'patchSessionInList'
    | 'updateKnownSessionTitle'
    | 'upsertSession'
    | 'rememberSession'
    | 'knownSessions'
  >
  listRefresh: Pick<ChatRefreshCoordinator, 'refreshSessionsList'>
  integration: Pick<RuntimeAbortController, 'abort'>
  runtimeRegistry: Pick<ExternalAgentController['runtimeRegistry'], 'clearACPRuntimeStatus'>
  commandEvents: Pick<CommandEventRegistry, 'rescopeSessionCommandEventToComposer'>
  api: Pick<ChatApi, 'fetchSessions' | 'deleteSession' | 'updateSessionTitle' | 'forkSessionFromTurn'>
  unread: Pick<UnreadSessions, 'remove'>
  userScopeGeneration: UserScopeGeneration
  stopSessionRuntime: (botId: string, sessionId: string) => void
  /** `isReplaced`: a new chat takes the inputs that wait in the session. */
  removeSessionView: (botId: string, sessionId: string, isReplaced: boolean) => void
  forkFailedMessage: () => string
  reportApiError: ReportApiError
}

export interface SessionActions {
  /** Without a bot, the session belongs to the selected one. */
  removeSession: (sessionId: string, botId?: string | null) => Promise<void>
  /**
   * `failed` holds the ids that could not be deleted, `error` the first failure. Ids that were not
   * tried because the bot changed are in neither.
   */
  removeSessions: (sessionIds: readonly string[]) => Promise<{ failed: string[]; error?: unknown }>
  /** Removes a session that the server no longer has. What was written for it goes to a new chat. */
  forgetSession: (botId: string, sessionId: string) => void
  renameSession: (sessionId: string, title: string, botId?: string | null) => Promise<SessionSummary>
  /**
   * False means that the fork was not possible or failed. True means that the copy exists on the
   * server, even if the user has moved on and it is not opened.
   */
  forkTurn: (turnId: string, options?: { title?: string; target?: ChatViewTargetInput }) => Promise<boolean>
  /** Deletes the session that a failed first message left behind. */
  cleanupFailedDeferredSession: (
    botId: string,
    sessionId: string,
    fallbackComposerScope?: string,
  ) => Promise<void>
  readonly deletedSession: Signal<DeletedSession>
  readonly forkedSessionRequested: Signal<ForkedSession>
  reset: () => void
}

export function createSessionActions(deps: SessionActionsDeps): SessionActions {
  const { views, sessions, api, userScopeGeneration } = deps
  const { currentBotId, sessionId, showNewChat } = deps.selection
  const deletedSession = createSignal<DeletedSession>()
  const forkedSession = createSignal<ForkedSession>()
  // Turns being forked, as "bot:session:turn", so that a second click on the same turn makes no
  // second copy.
  const runningForks = new Set<string>()

  function selectedBot(): string {
    const botId = currentBotId.value
    if (!botId) throw new Error(failureMessage('botNotSelected'))
    return botId
  }

  const abortSession = (botId: string, id: string) =>
    deps.integration.abort({ botId, sessionId: id, viewId: views.focusedViewId.value })

  /** Removes the session from the whole store. If it was selected, the screen goes to an empty draft. */
  function dropSession(deleted: DeletedSession, isReplaced = false) {
    const { botId, id } = deleted
    deps.unread.remove(id)
    sessions.markSessionDeleted(botId, id)
    deletedSession.raise(deleted)
    deps.runtimeRegistry.clearACPRuntimeStatus(botId, id)
    deps.stopSessionRuntime(botId, id)
    deps.removeSessionView(botId, id, isReplaced)
    // The steps above name their bot and hold for any. The list and the selection belong to the
    // selected bot, so for another one the work ends here.
    if (currentBotId.value !== botId) return
    sessions.removeSessionFromList(id)
    if (sessionId.value !== id) return
    showNewChat()
    views.clearHistoryView()
  }

  async function removeSession(id: string, bot?: string | null) {
    if (!id) return
    // An empty bot id falls back to the selected bot as well, and it throws if there is none.
    const botId = bot || selectedBot()
    abortSession(botId, id)
    // A refusal leaves through here, before `dropSession`, so the session stays in the list.
    await api.deleteSession(botId, id)
    dropSession({ botId, id })
  }

  async function removeSessions(sessionIds: readonly string[]) {
    const botId = selectedBot()
    const selected = sessionId.value ?? ''
    // Drops empty and repeated ids. A set keeps the order of insertion, so taking the selected id
    // out and adding it again moves it to the end: a, b, x with a selected becomes b, x, a.
    const ids = new Set(sessionIds.filter(Boolean))
    // Delete the selected session last, so that the screen changes once.
    if (ids.delete(selected)) ids.add(selected)
    const failed: string[] = []
    let error: unknown
    for (const id of ids) {
      // `removeSession` looks up the selected bot itself. Without this check, a switch during the
      // loop would send the remaining ids to the wrong bot.
      if (currentBotId.value !== botId) break
      try {
        await removeSession(id)
      } catch (failure) {
        if (failed.length === 0) error = failure
        failed.push(id)
      }
    }
    return { failed, error }
  }

  async function renameSession(id: string, newTitle: string, bot?: string | null) {
    const title = newTitle.trim()
    if (!id) throw new Error(failureMessage('sessionNotSelected'))
    // The id is checked before the bot, so a call that lacks both reports the session. If the
    // answer has no title, the trimmed one that was sent is used.
    const renamed = await api.updateSessionTitle(bot || selectedBot(), id, title)
    const { updated_at } = renamed
    // An older session may be listed only by its folder.
    sessions.updateKnownSessionTitle(id, renamed.title || title)
    // Patched only if the server sent a time; otherwise the known one would be overwritten with
    // undefined.
    if (updated_at) sessions.patchSessionInList(id, { updated_at })
    return renamed
  }

  async function forkTurn(turnId: string, options: { title?: string; target?: ChatViewTargetInput } = {}) {
    const target = views.normalizeTarget(options.target)
    const { botId, viewId, sessionId: source } = target
    if (botId === UNBOUND_BOT_ID || !source || !turnId) return false
    // These refusals are silent: they return false without the error report that a failed request
    // gets.
    if (deps.targets.readOnlyFor(target) || !deps.targets.canForkFor(target)) return false
    if (views.isChatViewStreaming(target) || views.chatView(target).transcript.loadingMessages.value)
      return false
    const key = `${botId}:${source}:${turnId}`
    if (runningForks.has(key)) return false

    // Taken before the first wait. The function it returns tells later whether the same user is
    // still there.
    const isSameUser = userScopeGeneration.begin()
    const hasMovedOn = () => !isSameUser() || currentBotId.value !== botId
    // Focus can move while the server works, so it is read now and not when the fork is announced.
    const activate = views.isFocusedTarget(target)
    // The ids known before the request. They keep an earlier fork of the same session from being
    // taken for the new one when the answer is lost and the list is searched.
    const former = sessions.knownSessions.value.map(({ id }) => id)
    runningForks.add(key)
    try {
      const creation = api.forkSessionFromTurn(botId, source, turnId, { title: options.title })
      const answer = creation.then((data) => ({ data }))
      const fork = await madeOnce<SessionSummary>(answer, {
        former,
        read: async () => (await api.fetchSessions(botId)).items,
        // A fork counts as this one if it came from the same session and has the requested title.
        // When no title was asked for, the title is compared with itself and any will do.
        isSame: ({ title, metadata }) =>
          asRecord(metadata?.forked_from).session_id === source && title === (options.title ?? title),
      })
      // The copy was made, so the result is still true, but nothing is written for another user or
      // bot.
      if (hasMovedOn()) return true
      sessions.upsertSession(fork)
      sessions.rememberSession(fork)
      // Not awaited, because the fork is already in the list and a slow reload should not delay
      // its opening.
      void deps.listRefresh.refreshSessionsList(botId)
      // The fork exists. If its turns can't be read here, it opens all the same, and reads them itself.
      const turns = await views.fetchSessionWindow(botId, fork.id).catch(() => undefined)
      // Reading the turns took time too, so the check is needed once more.
      if (hasMovedOn()) return true
      if (turns) {
        views.sessionTranscript(botId, fork.id).replaceHistoryView(turns)
        views.chatView({ ...target, sessionId: fork.id }).clientBorn = true
      }
      forkedSession.raise({
        botId,
        viewId,
        expectedSessionId: source,
        sessionId: fork.id,
        title: trimmedText(fork.title) || trimmedText(options.title),
        activate,
      })
      deps.chatViews.prune()
      return true
    } catch (failure) {
      // A failure that belongs to a former user is not shown to the next one.
      if (isSameUser()) deps.reportApiError(failure, deps.forkFailedMessage())
      return false
    } finally {
      // After a change of user this key may belong to a fork of the new user, so it is left alone;
      // `reset` empties the set.
      if (isSameUser()) runningForks.delete(key)
    }
  }

  async function cleanupFailedDeferredSession(botId: string, id: string, fallbackComposerScope = '') {
    if (!botId || !id) return
    const composerScope =
      deps.commandEvents.rescopeSessionCommandEventToComposer(botId, id) || fallbackComposerScope
    abortSession(botId, id)
    // An empty scope spreads to nothing, so the signal then has no `composerScope` at all. `true`
    // hands inputs that wait in the session to the new chat.
    dropSession({ botId, id, ...(composerScope && { composerScope }) }, true)
    // Unlike in `removeSession`, the session is dropped here before the server is asked, and a
    // failed request is ignored: the user is back at the composer either way.
    await api.deleteSession(botId, id).catch(() => {})
  }

  return {
    removeSession,
    removeSessions,
    // Sends no delete and aborts no run, since the server no longer has the session.
    forgetSession: (botId, id) => dropSession({ botId, id, isGoneElsewhere: true }, true),
    renameSession,
    forkTurn,
    cleanupFailedDeferredSession,
    deletedSession: deletedSession.signal,
    forkedSessionRequested: forkedSession.signal,
    // Does not stop requests on their way; the checks in `forkTurn` hold those back once the user
    // or the bot has changed.
    reset() {
      deletedSession.clear()
      forkedSession.clear()
      runningForks.clear()
    },
  }
}
