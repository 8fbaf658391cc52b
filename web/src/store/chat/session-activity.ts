/*
 * Describes how session events and reconnects reach the chat store. Events enter through
 * handleActivity and handleRuntimeSnapshotReconnected; the deps offer the session list to update,
 * the views to mark stale and the fetches for what is missing. Callers read the rest back as
 * revisions, summaries and compaction state. createSessionActivity passes its deps to notBuiltYet.
 */
import type { ShallowRef } from 'vue'
import { notBuiltYet } from './not-built-yet'
import type { SessionList } from './session-list'
import type {
  ChatSelection,
  FetchSessionsOptions,
  ReportApiError,
  SelectSessionRequests,
  SessionActivityEvent,
  SessionsPage,
  SessionSummary,
  UserScopeGeneration,
} from './types'
import type { ChatViewRegistry } from './view-registry'

/**
 * Readonly is shallow: it protects the two selection properties, not what they hold.
 */
export interface SessionActivityDeps
  extends
    Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>>,
    Pick<SelectSessionRequests, 'currentSelectSessionRequest'>,
    Pick<
      SessionList,
      | 'knownSessionSummary'
      | 'rememberSession'
      | 'appendSessions'
      | 'hasListedSession'
      | 'touchKnownSession'
      | 'updateKnownSessionTitle'
      | 'currentSessionListRevision'
      | 'sessionsCursor'
      | 'hasMoreSessions'
      | 'loadingMoreSessions'
    >,
    Pick<ChatViewRegistry, 'markSessionStale' | 'markAllSessionsStale'> {
  userScopeGeneration: UserScopeGeneration
  fetchSession: (botId: string, sessionId: string) => Promise<SessionSummary>
  fetchSessions: (botId: string, options?: FetchSessionsOptions) => Promise<SessionsPage>
  refreshSessionsList: (botId: string) => Promise<void>
  canRefreshIdleSession: (botId: string, sessionId: string) => boolean
  /** Does nothing for a session that no view shows. */
  refreshSessionMessages: (botId: string, sessionId: string) => Promise<void>
  /** Catch up when the window becomes visible again. */
  reconcileOnVisible: boolean
  reportApiError: ReportApiError
}

export interface ReconnectedRun {
  hasActiveRun: boolean
  alreadyRefreshedMessages: boolean
}

/** Keeps the store in step with what happens to a bot's sessions elsewhere. */
export interface SessionActivity {
  /**
   * The ref is shallow and the record readonly, so a new revision has to come as a new record; a
   * change inside the old one would notify nobody.
   */
  readonly scheduleActivityRevisions: Readonly<ShallowRef<Readonly<Record<string, number>>>>
  handleActivity: (botId: string, event: SessionActivityEvent) => void
  handleRuntimeSnapshotReconnected: (botId: string, sessionId: string, run: ReconnectedRun) => void
  ensureSessionSummary: (
    botId: string,
    sessionId: string,
    requestId?: number,
  ) => Promise<SessionSummary | undefined>
  ensureVisibleSessionSummary: (botId: string, sessionId: string) => Promise<SessionSummary | undefined>
  visibleSessionSummaryFailed: (botId: string, sessionId: string) => boolean
  loadMoreSessions: () => Promise<void>
  isSessionCompacting: (botId: string, sessionId: string) => boolean
  /**
   * The answer is the function that ends what was begun, so callers have to keep it. It can be
   * undefined, and then there is nothing to end.
   */
  beginSessionCompaction: (botId: string, sessionId: string) => (() => void) | undefined
  dispose: () => void
  reset: (options?: { userScope?: boolean }) => void
}

export function createSessionActivity(deps: SessionActivityDeps): SessionActivity {
  return notBuiltYet('createSessionActivity', deps)
}
