/*
 * Declares the contracts for making a fetched page the session list and for reloading that list,
 * with one factory for each. The coordinator takes the consumer of a page as
 * `applySessionsSnapshot`, whose signature is that of the function which
 * `createSessionListSnapshot` returns. Both factories throw through `notBuiltYet` when called, so
 * for now they serve type checking only.
 */
import { notBuiltYet } from './not-built-yet'
import type { SessionList } from './session-list'
import type { ChatSelection, FetchSessionsOptions, SessionsPage } from './types'

export interface SessionListSnapshotDeps extends Pick<SessionList, 'replaceSessions' | 'sessionsCursor'> {}

/** Makes a page the whole list. */
export function createSessionListSnapshot(deps: SessionListSnapshotDeps): (page: SessionsPage) => void {
  return notBuiltYet('createSessionListSnapshot', deps)
}

/**
 * The selected bot is `Readonly` here: assigning it through these deps is a type error.
 */
export interface ChatRefreshCoordinatorDeps
  extends Readonly<Pick<ChatSelection, 'currentBotId'>>, Pick<SessionList, 'currentSessionListRevision'> {
  fetchSessions: (botId: string, options?: FetchSessionsOptions) => Promise<SessionsPage>
  applySessionsSnapshot: (page: SessionsPage) => void
}

export interface ChatRefreshCoordinator {
  /** Reloads the first page; calls meanwhile share one more pass. Never fails. */
  refreshSessionsList: (botId: string) => Promise<void>
  resetRefreshCoordinator: () => void
}

export function createChatRefreshCoordinator(deps: ChatRefreshCoordinatorDeps): ChatRefreshCoordinator {
  return notBuiltYet('createChatRefreshCoordinator', deps)
}
