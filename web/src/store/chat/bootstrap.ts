import type { Ref } from 'vue'
import type { ExternalAgentController } from './external-agent-controller'
import type { ChatRefreshCoordinator } from './list-refresh'
import { notBuiltYet } from './not-built-yet'
import type { ChatRealtimeController } from './realtime'
import type { SessionActivity } from './session-activity'
import type { SessionList } from './session-list'
import type {
  ChatSelection,
  FetchSessionsOptions,
  SelectSessionRequests,
  SessionsPage,
  UserScopeGeneration,
} from './types'
import type { ChatViews } from './views'

export interface ChatBootstrapDeps
  extends
    ChatSelection,
    SelectSessionRequests,
    Pick<ChatViews, 'prepareForInitialization' | 'clearHistoryView' | 'markHistoryEmpty'>,
    Pick<ChatRefreshCoordinator, 'resetRefreshCoordinator'>,
    Pick<
      ChatRealtimeController,
      | 'stopStreams'
      | 'startWebSocket'
      | 'stopWebSocket'
      | 'startSessionRuntime'
      | 'startBotSessionsActivityStream'
    >,
    Pick<SessionList, 'replaceSessions' | 'sessionsCursor' | 'knownSessionSummary'>,
    Pick<SessionActivity, 'ensureSessionSummary'> {
  userScopeGeneration: UserScopeGeneration
  resetSessionActivity: SessionActivity['reset']
  ensureBot: () => Promise<string | null>
  fetchSessions: (botId: string, options?: FetchSessionsOptions) => Promise<SessionsPage>
  visibleSessionIds: (botId: string) => string[]
  /** Lets go of the session that was shown before, unless it is still on screen or running. */
  releasePreviousSession: (botId: string, sessionId: string) => void
  clearFsForBotSwitch: () => void
  /** Also forgets the sessions of the working folders. */
  clearRememberedSessions: () => void
  pendingExternalAgentSessionInput: ExternalAgentController['staging']['pendingExternalAgentSessionInput']
  clearPendingExternalAgentSession: () => void
  defaultRuntimeIsExternalAgent: (botId: string) => Promise<boolean>
  resetToEmptyComposer: ExternalAgentController['orchestration']['resetToEmptyComposer']
  stageFromSettings: (requestId: number) => Promise<void>
}

export interface ChatBootstrap {
  readonly loadingChats: Readonly<Ref<boolean>>
  initialize: () => Promise<void>
  selectBot: (botId: string) => Promise<void>
  selectSession: (sessionId: string, options?: { explicitSelection?: boolean }) => Promise<void>
  selectDraft: (options?: { explicitSelection?: boolean }) => void
  createNewSession: (options?: { explicitSelection?: boolean }) => Promise<void>
  reset: () => void
}

export function createChatBootstrap(deps: ChatBootstrapDeps): ChatBootstrap {
  return notBuiltYet('createChatBootstrap', deps)
}
