/** What the sends need of the rest of the chat, and what they offer it. */
import type { AssistantStreamRegistry } from './assistant-streams'
import type { CommandEventRegistry } from './command-events'
import type { ChatCommands } from './commands'
import type { ExternalAgentController } from '../external-agent-controller'
import type { FirstSendTracker } from './first-send'
import type { ChatRealtimeController } from '../runtime/realtime'
import type { SessionActions } from '../sessions/session-actions'
import type { SessionList } from '../sessions/session-list'
import type { StartupSendFailures } from './startup-send-failures'
import type { StopOutcomeDeps } from './stop-outcome'
import type { TranscriptRouting } from '../transcript/transcript-routing'
import type {
  ChatSelection,
  ChatViewTargetInput,
  EditOptions,
  OutgoingAttachment,
  RunOptions,
  SendMessageOptions,
  SendMessageResult,
  UnreadSessions,
  UserScopeGeneration,
} from '../types'
import type { ChatViews } from '../views/views'

export interface ChatSendDeps
  extends
    Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>>,
    Pick<
      ChatViews,
      | 'normalizeTarget'
      | 'chatView'
      | 'transcriptForTarget'
      | 'transcriptForTurn'
      | 'isChatViewStreaming'
      | 'isChatViewUnacknowledged'
      | 'isSessionStreaming'
      | 'refreshCurrentSession'
      | 'fetchSessionWindow'
      | 'releaseSessionRuntime'
      | 'recordUserSent'
    >,
    Pick<CommandEventRegistry, 'showCommandError' | 'clearCommandEvent'>,
    Pick<SessionList, 'updateForkAnchorForReplacedMessage'>,
    Pick<ChatRealtimeController, 'startSessionRuntime' | 'ensureWebSocket' | 'sendWebSocketMessage'>,
    Pick<SessionActions, 'cleanupFailedDeferredSession'>,
    TranscriptRouting {
  userScopeGeneration: UserScopeGeneration
  commands: ChatCommands
  /** The catalog text of a command error's code. */
  commandErrorMessage: (code: string) => string
  isExternalAgentTarget: (target?: ChatViewTargetInput) => boolean
  chatReadOnlyFor: (target?: ChatViewTargetInput) => boolean
  isCreatingDraft: ChatViews['isCreatingDraft']
  pendingExternalAgentStateFor: ExternalAgentController['orchestration']['pendingExternalAgentStateFor']
  ensureChatViewSession: ExternalAgentController['sessions']['ensureChatViewSession']
  /** The working folder of a new chat with the platform's own model; empty for none. */
  sessionWorkdirIdFor: (botId: string) => string
  assistantStreams: AssistantStreamRegistry
  firstSend: FirstSendTracker
  watchFirstSendConfirmation: (invocationId: string, uploadBytes: number) => () => void
  startupFailures: Pick<StartupSendFailures, 'keep' | 'release' | 'remember'>
  isSessionInUse: StopOutcomeDeps['isSessionInUse']
  unread: Pick<UnreadSessions, 'markRead'>
  createInvocationId: () => string
  sendFailedMessage: () => string
}

export interface ChatSend {
  sendMessage: (
    text: string,
    attachments?: OutgoingAttachment[],
    options?: SendMessageOptions,
  ) => Promise<SendMessageResult>
  retryLatestAssistant: (turnId: string, options?: RunOptions) => Promise<SendMessageResult>
  editLatestUser: (turnId: string, text: string, options?: EditOptions) => Promise<SendMessageResult>
}
