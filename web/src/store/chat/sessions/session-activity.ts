/*
 * Applies a bot's activity events to the session list and the open chat views, and fills the gaps
 * that events leave. Events enter through `handleActivity`; a reconnected stream, a reconnected
 * run and a window that becomes visible again lead to `reconcile`, which reloads instead of
 * applying single changes. Reads of summaries, messages and further pages run alongside, and their
 * results count only while the user and the selection they were asked for still hold. The maps and
 * sets in the closure hold what is in flight or claimed, and `reset` empties them, except for
 * failed summaries unless the user scope changes too.
 */
import { shallowReactive, type ShallowRef, shallowRef } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { trimmedText } from '@/utils/records'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import type { ChatApi } from '../limited-reads'
import type { ChatRefreshCoordinator } from './list-refresh'
import { isSessionGone } from './session-gone'
import type { SessionList } from './session-list'
import type {
  ChatSelection,
  ReportApiError,
  SessionActivityEvent,
  SessionSummary,
  UserScopeGeneration,
} from '../types'
import type { ChatViewRegistry } from '../views/view-registry'
import type { ChatViews } from '../views/views'

export interface SessionActivityDeps {
  selection: Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>>
  sessions: Pick<
    SessionList,
    | 'knownSessionSummary'
    | 'rememberSession'
    | 'appendSessions'
    | 'hasListedSession'
    | 'touchKnownSession'
    | 'updateKnownSessionTitle'
    | 'currentSessionListRevision'
    | 'sessionsCursor'
    | 'loadingMoreSessions'
  >
  listRefresh: Pick<ChatRefreshCoordinator, 'refreshSessionsList'>
  chatViews: Pick<ChatViewRegistry, 'markSessionStale' | 'markAllSessionsStale'>
  views: Pick<ChatViews, 'canRefreshIdleSession'>
  api: Pick<ChatApi, 'fetchSession' | 'fetchSessions'>
  /**
   * `begin` is called before a wait, and the check it returns is asked after it, so that an answer
   * for an earlier user is not applied.
   */
  userScopeGeneration: UserScopeGeneration
  /**
   * May be called for a session that is not the selected one: only its bot has to be selected.
   */
  leaveDeletedSession: (botId: string, sessionId: string) => void
  /** Does nothing for a session that no view shows. */
  refreshSessionMessages: (botId: string, sessionId: string) => Promise<void>
  /** Catch up when the window becomes visible again. */
  reconcileOnVisible: boolean
  reportApiError: ReportApiError
}

/**
 * Either flag keeps the messages from being refreshed. The session list and the schedule revision
 * are renewed regardless.
 */
export interface ReconnectedRun {
  hasActiveRun: boolean
  alreadyRefreshedMessages: boolean
}

/** Applies the bot's activity stream to the session list and the open views. */
export interface SessionActivity {
  /**
   * A counter for each bot. `reset` empties the record, so a count can fall back: compare it for a
   * difference, not for a rise.
   */
  readonly scheduleActivityRevisions: Readonly<ShallowRef<Readonly<Record<string, number>>>>
  handleActivity: (botId: string, event: SessionActivityEvent) => void
  handleRuntimeSnapshotReconnected: (botId: string, sessionId: string, run: ReconnectedRun) => void
  /**
   * Resolves to undefined for an empty id, a failed read, or a selection that moved on during the
   * read. It does not reject for a failed read.
   */
  ensureSessionSummary: (
    botId: string,
    sessionId: string,
    isNewestSelection?: IsCurrent,
  ) => Promise<SessionSummary | undefined>
  /**
   * For a session that is shown but need not be selected. Callers that ask at the same time share
   * one read.
   */
  ensureVisibleSessionSummary: (botId: string, sessionId: string) => Promise<SessionSummary | undefined>
  /** Reads a session's record anew. */
  fetchSession: ChatApi['fetchSession']
  /**
   * Stays true from a failed read until the next attempt begins, so a view can tell a failure from
   * a read still under way.
   */
  visibleSessionSummaryFailed: (botId: string, sessionId: string) => boolean
  loadMoreSessions: () => Promise<void>
  isSessionCompacting: (botId: string, sessionId: string) => boolean
  /**
   * Returns the function that ends the claim, or undefined when an id is empty or the session is
   * already compacting.
   */
  beginSessionCompaction: (botId: string, sessionId: string) => (() => void) | undefined
  dispose: () => void
  reset: (options?: { userScope?: boolean }) => void
}

/**
 * The separator keeps pairs apart that would otherwise join to the same text, such as "a" with
 * "bc" and "ab" with "c".
 */
const summaryKey = (botId: string, sessionId: string) => `${botId}\0${sessionId}`

export function createSessionActivity(deps: SessionActivityDeps): SessionActivity {
  const { sessions, chatViews, api, userScopeGeneration } = deps
  const { currentBotId, sessionId } = deps.selection
  const { refreshSessionsList } = deps.listRefresh
  const scheduleActivityRevisions = shallowRef<Readonly<Record<string, number>>>({})
  // The session ids last reported for each bot.
  const compactingSessions = shallowRef<Readonly<Record<string, readonly string[]>>>({})
  /** Compactions that this window started. */
  const ownCompactions = shallowReactive(new Map<string, object>())
  const failedSummaries = shallowReactive(new Set<string>())
  const summaryRequests = new Map<string, Promise<SessionSummary | undefined>>()
  // An entry means that a refresh loop is running for that session. The flag asks this loop for
  // one more pass.
  const messageRefreshes = new Map<string, { isAskedAgain: boolean }>()
  // Bots whose stream has been ready at least once since the last reset.
  const connectedBots = new Set<string>()
  const pageRequests = createGeneration()

  const isSelectedBot = (botId: string) => currentBotId.value === botId
  const isSelectedSession = (botId: string, session: string) =>
    isSelectedBot(botId) && sessionId.value === session

  // Builds a new record because a shallow ref reacts only to a new value. A bot without an entry
  // goes to 1, then to 2.
  function raiseScheduleRevision(botId: string) {
    const revisions = scheduleActivityRevisions.value
    scheduleActivityRevisions.value = { ...revisions, [botId]: (revisions[botId] ?? 0) + 1 }
  }

  /** A session that was deleted elsewhere gives way as soon as a read of it says so. */
  async function leaveIfGone<Answer>(botId: string, session: string, read: Promise<Answer>) {
    const isSameUser = userScopeGeneration.begin()
    try {
      return await read
    } catch (failure) {
      if (isSameUser() && isSelectedBot(botId) && isSessionGone(failure))
        deps.leaveDeletedSession(botId, session)
      // Thrown on so that the callers still learn of it: `readSummary` records the failure and
      // `refreshMessages` logs it.
      throw failure
    }
  }
  const fetchSession = (botId: string, session: string) =>
    leaveIfGone(botId, session, api.fetchSession(botId, session))

  // Runs one loop for each session and folds requests that arrive meanwhile into one further pass.
  // Three calls during the first pass lead to two passes in total, not four.
  async function refreshMessages(botId: string, session: string) {
    const key = summaryKey(botId, session)
    const running = messageRefreshes.get(key)
    if (running) {
      running.isAskedAgain = true
      return
    }
    const own = { isAskedAgain: false }
    const isSameUser = userScopeGeneration.begin()
    messageRefreshes.set(key, own)
    do {
      // Lowered before the read begins, so that a request made during the read counts. Lowering it
      // afterwards would lose that request.
      own.isAskedAgain = false
      // Caught inside the loop: a failed pass must neither skip the one asked for meanwhile nor
      // leave the key behind, which would block later refreshes.
      await leaveIfGone(botId, session, deps.refreshSessionMessages(botId, session)).catch(
        (failure: unknown) => console.error('Failed to refresh persisted session:', failure),
      )
    } while (own.isAskedAgain && isSameUser())
    // After a reset, a newer loop may have its own entry under this key, and that one has to stay.
    if (messageRefreshes.get(key) === own) messageRefreshes.delete(key)
  }

  /** Reloads what events would have changed, since some may have been missed. */
  function reconcile(botId: string | null, id = sessionId.value, includesMessages = true) {
    if (!botId) return
    raiseScheduleRevision(botId)
    void refreshSessionsList(botId)
    // Only the selected session's messages are read again, and only when its view allows a refresh
    // while idle.
    if (
      includesMessages &&
      id &&
      isSelectedSession(botId, id) &&
      deps.views.canRefreshIdleSession(botId, id)
    ) {
      void refreshMessages(botId, id)
    }
  }

  function handleTouched(botId: string, session: string, { reason, updated_at }: SessionActivityEvent) {
    if (!session) return
    chatViews.markSessionStale(botId, session)
    const isOpenSchedule =
      isSelectedSession(botId, session) && sessions.knownSessionSummary(session)?.type === 'schedule'
    // These runs are not followed live, so only the history has their turns.
    if (reason === 'background_task' || isOpenSchedule) void refreshMessages(botId, session)
    const { source, visibleInRecents } = sessions.touchKnownSession(session, updated_at)
    // An unknown session, or a remembered one of a type that recents show, is missing from the
    // list, so the list is read again. A listed one just got its new time, and a remembered
    // subagent session needs no reload.
    if (source === 'unknown' || (source === 'remembered' && visibleInRecents)) void refreshSessionsList(botId)
  }

  function handleActivity(botId: string, event: SessionActivityEvent) {
    const { session_id: session = '' } = event
    switch (event.type) {
      case 'activity_ready':
        // The first ready event only records the bot. A later one is taken as a reconnect, during
        // which events may have been missed.
        if (connectedBots.has(botId)) reconcile(botId)
        connectedBots.add(botId)
        return
      case 'session_invalidated':
        if (session) chatViews.markSessionStale(botId, session)
        else chatViews.markAllSessionsStale(botId)
        return
      case 'session_compaction':
        // The event carries the full set for the bot, so it replaces the previous one. Without
        // ids, nothing is compacting there any more.
        compactingSessions.value = { ...compactingSessions.value, [botId]: event.session_ids ?? [] }
        return
      case 'ping':
        return
      case 'schedule_changed':
        raiseScheduleRevision(botId)
        return
      // Nothing tells which events were lost, so the bot's views, schedules and list all count as
      // out of date.
      case 'dropped':
        chatViews.markAllSessionsStale(botId)
        raiseScheduleRevision(botId)
        void refreshSessionsList(botId)
        return
      case 'session_touched':
        handleTouched(botId, session, event)
        return
      case 'session_title_changed':
        // The list ignores a blank title and a session it has no record of.
        sessions.updateKnownSessionTitle(session, trimmedText(event.title))
        return
      default:
        // Other events matter only when they name a session that the list lacks, even if it is
        // remembered.
        if (session && !sessions.hasListedSession(session)) void refreshSessionsList(botId)
    }
  }

  // Turns a failure into undefined and an entry in `failedSummaries`. An outcome that is no longer
  // current leaves no trace, be it a summary or a failure.
  async function readSummary(botId: string, session: string, isCurrent: () => boolean) {
    const key = summaryKey(botId, session)
    try {
      const summary = await fetchSession(botId, session)
      if (!isCurrent()) return undefined
      sessions.rememberSession(summary)
      failedSummaries.delete(key)
      return summary
    } catch {
      if (isCurrent()) failedSummaries.add(key)
      return undefined
    }
  }

  /** Returns the known summary. Forgets an earlier failure, since a new attempt begins. */
  function recallSummary(botId: string, session: string) {
    failedSummaries.delete(summaryKey(botId, session))
    const known = sessions.knownSessionSummary(session)
    // The list drops the session when it begins anew, but the chat on screen still needs it.
    if (known) sessions.rememberSession(known)
    return known
  }

  async function ensureSessionSummary(
    botId: string,
    session: string,
    isNewestSelection: IsCurrent = () => true,
  ) {
    if (!botId || !session) return undefined
    // Stricter than for a visible session: this one must still be selected when the answer
    // arrives.
    const isCurrent = () => isSelectedSession(botId, session) && isNewestSelection()
    return recallSummary(botId, session) ?? readSummary(botId, session, isCurrent)
  }

  async function ensureVisibleSessionSummary(botId: string, session: string) {
    if (!botId || !session) return undefined
    const known = recallSummary(botId, session)
    if (known) return known
    const key = summaryKey(botId, session)
    const isSameUser = userScopeGeneration.begin()
    const isCurrent = () => isSameUser() && isSelectedBot(botId)
    // Joins a read that is already running. Its result is then judged by the check of the caller
    // who started it.
    const request = summaryRequests.get(key) ?? readSummary(botId, session, isCurrent)
    summaryRequests.set(key, request)
    const summary = await request
    // Reached after a failed read too, since `readSummary` does not reject. The comparison spares
    // a newer request that began after a reset.
    if (summaryRequests.get(key) === request) summaryRequests.delete(key)
    return summary
  }

  async function loadMoreSessions() {
    const { sessionsCursor, loadingMoreSessions, currentSessionListRevision } = sessions
    const botId = currentBotId.value
    const cursor = sessionsCursor.value
    if (!botId || !cursor || loadingMoreSessions.value) return
    const isNewest = pageRequests.supersede()
    const isSameUser = userScopeGeneration.begin()
    // Taken before the read. If a session is added meanwhile and the revision goes from 7 to 8,
    // the page is dropped and the cursor stays where it was.
    const revision = currentSessionListRevision()
    // Raised before the first wait, so that a second call returns at the guard above instead of
    // asking for the same page.
    loadingMoreSessions.value = true
    const isCurrent = () => isNewest() && isSameUser() && isSelectedBot(botId)
    try {
      const page = await api.fetchSessions(botId, { cursor })
      // Drop the page if the list has changed: the list asks again while its end is on screen.
      const isUnchanged = cursor === sessionsCursor.value && revision === currentSessionListRevision()
      if (!isCurrent() || !isUnchanged) return
      sessions.appendSessions(page.items)
      sessionsCursor.value = page.nextCursor
    } catch (failure) {
      if (isCurrent()) deps.reportApiError(failure, renderI18nMessage('chat.sessionsLoadFailed'))
    } finally {
      // Does not ask for the same bot or user: after a switch the flag would otherwise stay up and
      // block further loading.
      if (isNewest()) loadingMoreSessions.value = false
    }
  }

  // An own claim counts at once, before the activity stream reports the compaction.
  const isSessionCompacting = (botId: string, session: string) =>
    ownCompactions.has(summaryKey(botId, session)) ||
    (compactingSessions.value[botId] ?? []).includes(session)

  function beginSessionCompaction(botId: string, session: string) {
    if (!botId || !session || isSessionCompacting(botId, session)) return undefined
    const key = summaryKey(botId, session)
    // An object of its own marks this claim. If a reset and a new claim come first, the old end
    // function finds another object and leaves it alone.
    const claim = {}
    ownCompactions.set(key, claim)
    return () => {
      if (ownCompactions.get(key) === claim) ownCompactions.delete(key)
    }
  }

  let wasHidden = document.visibilityState !== 'visible'
  function followVisibility() {
    const isHidden = document.visibilityState !== 'visible'
    // Only the step from hidden to visible reconciles. A window that was visible from the start
    // does so after it has been hidden once.
    if (!isHidden && wasHidden) reconcile(currentBotId.value)
    wasHidden = isHidden
  }
  if (deps.reconcileOnVisible) document.addEventListener('visibilitychange', followVisibility)

  return {
    scheduleActivityRevisions,
    handleActivity,
    handleRuntimeSnapshotReconnected: (botId, session, { hasActiveRun, alreadyRefreshedMessages }) =>
      reconcile(botId, session, !hasActiveRun && !alreadyRefreshedMessages),
    ensureSessionSummary,
    ensureVisibleSessionSummary,
    fetchSession,
    visibleSessionSummaryFailed: (botId, session) => failedSummaries.has(summaryKey(botId, session)),
    loadMoreSessions,
    isSessionCompacting,
    beginSessionCompaction,
    // Does nothing if the listener was never added.
    dispose: () => document.removeEventListener('visibilitychange', followVisibility),
    reset({ userScope = false } = {}) {
      scheduleActivityRevisions.value = {}
      compactingSessions.value = {}
      // Forgetting the connected bots makes the next ready event count as a first one. Work still
      // in flight recognises its entry by identity, so it cannot remove a later one.
      for (const state of [ownCompactions, summaryRequests, messageRefreshes, connectedBots]) state.clear()
      // Makes a page still on its way outdated, since the loading flag is lowered here.
      pageRequests.advance()
      sessions.loadingMoreSessions.value = false
      if (userScope) failedSummaries.clear()
    },
  }
}
