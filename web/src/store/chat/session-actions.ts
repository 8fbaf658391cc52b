/*
 * Sets the contract for removing, renaming and forking whole sessions. SessionActionsDeps gathers
 * what such actions draw on: the selection, the views, the session list, and calls that return
 * promises for the stored sessions. SessionActions is what callers get: methods that report
 * through their promises, and two signals that carry a deleted or a forked session to their
 * listeners. createSessionActions passes its deps to notBuiltYet under its own name.
 */
import type { Ref } from 'vue'
import type { CommandEventRegistry } from './command-events'
import { notBuiltYet } from './not-built-yet'
import type { RuntimeAbortController } from './runtime-abort'
import type { SessionList } from './session-list'
import type { TranscriptController } from './transcript'
import type {
  ChatSelection,
  ChatViewTargetInput,
  ReportApiError,
  SessionSummary,
  Signal,
  UITurn,
  UnreadSessions,
  UserScopeGeneration,
} from './types'
import type { ChatViews } from './views'

export interface DeletedSession {
  id: string
  botId: string
  /** The composer that returns to an empty draft, instead of its tab being closed. */
  composerScope?: string
}

export interface ForkedSession {
  botId: string
  viewId: string
  expectedSessionId: string
  sessionId: string
  title: string
  /**
   * The literal type leaves no other value, so a receiver can't be handed a fork without it.
   */
  explicitSelection: true
  activate: boolean
}

/**
 * Takes single members by Pick instead of whole controllers, so a caller or a test has to supply
 * no more of them than is named here.
 */
export interface SessionActionsDeps
  extends
    ChatSelection,
    Pick<ChatViews, 'normalizeTarget' | 'isFocusedTarget' | 'chatView' | 'isChatViewStreaming'>,
    Pick<
      SessionList,
      | 'markSessionDeleted'
      | 'removeSessionFromList'
      | 'patchSessionInList'
      | 'upsertSession'
      | 'rememberSession'
    >,
    Pick<CommandEventRegistry, 'rescopeSessionCommandEventToComposer'> {
  focusedViewId: Readonly<Ref<string>>
  userScopeGeneration: UserScopeGeneration
  chatReadOnlyFor: (target?: ChatViewTargetInput) => boolean
  chatCanForkFor: (target?: ChatViewTargetInput) => boolean
  abort: RuntimeAbortController['abort']
  stopSessionRuntime: (botId: string, sessionId: string) => void
  clearACPRuntimeStatus: (botId: string, sessionId: string) => void
  removeSessionView: (botId: string, sessionId: string) => void
  pruneViews: () => void
  clearHistoryView: TranscriptController['clearHistoryView']
  refreshSessionsList: (botId: string) => Promise<void>
  fetchSessionWindow: (botId: string, sessionId: string) => Promise<UITurn[]>
  replaceSessionHistory: (botId: string, sessionId: string, turns: readonly UITurn[]) => void
  deleteSession: (botId: string, sessionId: string) => Promise<void>
  updateSessionTitle: (botId: string, sessionId: string, title: string) => Promise<SessionSummary>
  forkSessionFromTurn: (
    botId: string,
    sessionId: string,
    turnId: string,
    options?: { title?: string },
  ) => Promise<SessionSummary>
  unread: Pick<UnreadSessions, 'remove'>
  forkFailedMessage: () => string
  reportApiError: ReportApiError
}

/** What people do to whole sessions. */
export interface SessionActions {
  removeSession: (sessionId: string) => Promise<void>
  /**
   * A resolved promise does not mean success: the ids that could not be removed are in failed,
   * with at most one error for all of them, so callers have to check the list.
   */
  removeSessions: (sessionIds: readonly string[]) => Promise<{ failed: string[]; error?: unknown }>
  renameSession: (sessionId: string, title: string) => Promise<SessionSummary>
  /**
   * Reports the outcome as a boolean; the new session's id and title are not in the answer but
   * have their place in ForkedSession.
   */
  forkTurn: (turnId: string, options?: { title?: string; target?: ChatViewTargetInput }) => Promise<boolean>
  /** Takes back the session that a failed first message left behind. */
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
  return notBuiltYet('createSessionActions', deps)
}
