/** What the sends need of the rest of the chat, and what they offer it. */
import type { AssistantStreamRegistry } from './assistant-streams'
import type { CommandEventRegistry } from './command-events'
import type { ChatCommands } from './commands'
import type { ExternalAgentController } from '../external-agent-controller'
import type { FirstSendTracker } from './first-send'
import type { RuntimeIntegration } from '../runtime/integration-types'
import type { ChatRealtimeController } from '../runtime/realtime'
import type { SessionList } from '../sessions/session-list'
import type { UnsentInputs } from './unsent-inputs'
import type { StopOutcomeDeps } from './stop-outcome'
import type { TranscriptRouting } from '../transcript/transcript-routing'
import type {
  ChatSelection,
  EditOptions,
  OutgoingAttachment,
  RunOptions,
  SendMessageOptions,
  SendMessageResult,
  UnreadSessions,
  UserScopeGeneration,
} from '../types'
import type { ChatTargets } from '../views/chat-targets'
import type { ChatViews } from '../views/views'

/**
 * Most parts are narrowed to the members that sending uses, so a send that needs another one has
 * to name it here first.
 */
export interface ChatSendDeps extends StopOutcomeDeps {
  /**
   * Readonly bars replacing the two fields; it does not freeze what they hold.
   */
  selection: Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>>
  views: Pick<
    ChatViews,
    | 'normalizeTarget'
    | 'chatView'
    | 'transcriptForTarget'
    | 'transcriptForTurn'
    | 'sessionTranscript'
    | 'isChatViewStreaming'
    | 'isCreatingDraft'
    | 'refreshCurrentSession'
    | 'fetchSessionWindow'
    | 'releaseSessionRuntime'
    | 'recordUserSent'
  >
  assistantStreams: AssistantStreamRegistry
  firstSend: FirstSendTracker
  routing: TranscriptRouting
  /**
   * targetFor tells readMessage whether an external agent answers; readOnlyFor makes refuseMessage
   * turn a message down without a word.
   */
  targets: Pick<ChatTargets, 'targetFor' | 'readOnlyFor'>
  sessions: Pick<SessionList, 'updateForkAnchorForReplacedMessage' | 'moveSessionToTop'>
  realtime: Pick<ChatRealtimeController, 'startSessionRuntime' | 'ensureWebSocket' | 'sendWebSocketMessage'>
  integration: Pick<RuntimeIntegration, 'watchFirstSendConfirmation'>
  agents: {
    /**
     * Read twice for a new chat: once for the agent that the message carries, once to refuse
     * skills that this agent can't activate.
     */
    drafts: Pick<ExternalAgentController['drafts'], 'pendingExternalAgentStateFor'>
    sessions: Pick<ExternalAgentController['sessions'], 'ensureChatViewSession'>
  }
  commands: ChatCommands
  /**
   * refuseMessage clears the last command event of a scope before its further checks, and a
   * refused command then shows its own.
   */
  commandEvents: Pick<CommandEventRegistry, 'showCommandError' | 'clearCommandEvent'>
  unsentInputs: Pick<UnsentInputs, 'keep' | 'release' | 'giveBack' | 'remember' | 'take'>
  unread: Pick<UnreadSessions, 'markRead'>
  userScopeGeneration: UserScopeGeneration
  /** The working folder of a new chat with the platform's own model; empty for none. */
  sessionWorkdirIdFor: (botId: string) => string
  createInvocationId: () => string
  /** The catalog text of a command error's code. */
  commandErrorMessage: (code: string) => string
  /**
   * A function and not a text, so the wording is fetched at the moment a send fails.
   */
  sendFailedMessage: () => string
}

/**
 * A result with ok false covers refusals, failures and stops alike. Its stage and error tell them
 * apart: a stop has an empty error, a silent refusal has none.
 */
export interface ChatSend {
  /**
   * A text that turns out to be a command of the client also resolves here, with ok true and no
   * messageSent.
   */
  sendMessage: (
    text: string,
    attachments?: OutgoingAttachment[],
    options?: SendMessageOptions,
  ) => Promise<SendMessageResult>
  /**
   * Refused at stage "startup" when a later turn exists. Nothing in the transcript changes then.
   */
  retryLatestAssistant: (turnId: string, options?: RunOptions) => Promise<SendMessageResult>
  /**
   * A blank text is refused. If the edit is stopped before its reply says anything, the old turns
   * return and the new text is in restoreInput.
   */
  editLatestUser: (turnId: string, text: string, options?: EditOptions) => Promise<SendMessageResult>
}
