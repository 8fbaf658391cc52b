/*
 * Describes how sessions are listed per working folder: what such a list needs from the chat's
 * selection and session list, the paging state of one folder, and the methods that callers get,
 * which take the folder's id.
 */
import type { CorrelationIds } from '@/lib/api-error'
import { notBuiltYet } from './not-built-yet'
import type { SessionList } from './session-list'
import type {
  ChatSelection,
  FetchSessionsOptions,
  SessionsPage,
  SessionSummary,
  UserScopeGeneration,
} from './types'

/**
 * The current bot can only be read through this, not changed.
 */
export interface WorkdirSessionsDeps
  extends
    Readonly<Pick<ChatSelection, 'currentBotId'>>,
    Pick<SessionList, 'sessions' | 'rememberSession' | 'knownSessionSummary'> {
  userScopeGeneration: UserScopeGeneration
  fetchSessions: (botId: string, options?: FetchSessionsOptions) => Promise<SessionsPage>
}

export interface WorkdirSessionsState {
  loading: boolean
  hasMore: boolean
  loaded: boolean
  /**
   * Has the type of a page's `nextCursor` and of the `cursor` option of a fetch, null included.
   */
  cursor: string | null
  error: boolean
  errorDetails?: CorrelationIds
}

/** The sessions of each working folder, paged on their own. */
export interface WorkdirSessions {
  workdirSessionsFor: (workdirId: string) => readonly SessionSummary[]
  workdirSessionsState: (workdirId: string) => WorkdirSessionsState
  ensureWorkdirSessions: (workdirId: string) => Promise<void>
  loadMoreWorkdirSessions: (workdirId: string) => Promise<void>
  reset: () => void
}

export function createWorkdirSessions(deps: WorkdirSessionsDeps): WorkdirSessions {
  return notBuiltYet('createWorkdirSessions', deps)
}
