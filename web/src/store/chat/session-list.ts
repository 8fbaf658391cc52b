/*
 * Sets the contract for what the client knows of sessions, with listed and remembered ones told
 * apart. Pages from the server come in through replaceSessions and appendSessions, with the cursor
 * and two flags beside them as writable refs that other controllers set; the history reload, for
 * one, writes sessionsCursor after it replaces the page. activeSession and the two activeChat
 * values are computed, so they can only be read. createSessionList passes its deps to notBuiltYet.
 */
import type { ComputedRef, Ref, ShallowRef } from 'vue'
import { notBuiltYet } from './not-built-yet'
import type { ChatMessage, ChatSelection, SessionSummary } from './types'

export interface SessionListDeps extends Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>> {
  /** The turns of the focused transcript. */
  messages: Readonly<Ref<readonly ChatMessage[]>>
}

/**
 * The type does not tie source to session, so readers have to check session for null whatever
 * source says.
 */
export interface TouchedSession {
  source: 'listed' | 'remembered' | 'unknown'
  session: SessionSummary | null
  visibleInRecents: boolean
}

/** What the client knows of the current bot's sessions. */
export interface SessionList {
  /** Replaced as a whole at every change. */
  readonly sessions: Readonly<ShallowRef<readonly SessionSummary[]>>
  readonly sessionsCursor: Ref<string | null>
  readonly hasMoreSessions: Ref<boolean>
  readonly loadingMoreSessions: Ref<boolean>
  readonly activeSession: ComputedRef<SessionSummary | undefined>
  readonly knownSessions: ComputedRef<readonly SessionSummary[]>
  readonly activeChatReadOnly: ComputedRef<boolean>
  readonly activeChatCanFork: ComputedRef<boolean>
  replaceSessions: (page: readonly SessionSummary[]) => readonly SessionSummary[]
  appendSessions: (page: readonly SessionSummary[]) => void
  upsertSession: (session: SessionSummary) => void
  rememberSession: (session: SessionSummary) => void
  /**
   * Takes null and undefined, so a caller can pass the current selection without checking it
   * first.
   */
  knownSessionSummary: (sessionId: string | null | undefined) => SessionSummary | undefined
  hasListedSession: (sessionId: string) => boolean
  patchSessionInList: (sessionId: string, fields: Partial<SessionSummary>) => void
  updateKnownSessionTitle: (sessionId: string, title: string) => void
  removeSessionFromList: (sessionId: string) => void
  touchSessionInList: (sessionId: string, timestamp?: string) => void
  touchKnownSession: (sessionId: string, timestamp?: string) => TouchedSession
  markSessionDeleted: (botId: string, sessionId: string) => void
  clearDeletedSessionIds: () => void
  clearRememberedSessions: () => void
  currentSessionListRevision: () => number
  /** Moves a fork's anchor out of the turns that are about to go; the answer puts it back. */
  updateForkAnchorForReplacedMessage: (
    sessionId: string,
    replaced: ChatMessage,
    turns?: readonly ChatMessage[],
  ) => (() => void) | undefined
}

export function createSessionList(deps: SessionListDeps): SessionList {
  return notBuiltYet('createSessionList', deps)
}
