/** What the handlers of frames and runs need of the rest of the chat, and what they offer it. */
import type { Ref } from 'vue'
import type { AssistantStreamRegistry } from '../send/assistant-streams'
import type { CommandEventRegistry } from '../send/command-events'
import type { ChatDecisions } from './decisions'
import type { FirstSendTracker } from '../send/first-send'
import type { ChatRealtimeController } from './realtime'
import type { RuntimeAbortController } from './runtime-abort'
import type { RuntimeProjectionChange } from './runtime-client'
import type { UnsentInputs } from '../send/unsent-inputs'
import type { ReconnectedRun } from '../sessions/session-activity'
import type { SessionList } from '../sessions/session-list'
import type { CommitInitialHistory } from '../transcript/transcript'
import type { TranscriptRouting } from '../transcript/transcript-routing'
import type {
  ChatEventFrame,
  ChatSelection,
  ChatViewTarget,
  ChatViewTargetInput,
  UnacknowledgedRequests,
} from '../types'
import type { ChatViewRegistry } from '../views/view-registry'
import type { ChatViews } from '../views/views'

/**
 * Members picked from their owners keep the owners' signatures, so a change there shows up here as
 * a type error. The narrow picks also tell which parts of the views, routing and command events
 * may be used.
 */
export interface RuntimeIntegrationDeps
  extends
    Pick<ChatSelection, 'currentBotId'>,
    Pick<
      ChatViews,
      | 'recordUserSent'
      | 'releaseHiddenSessionView'
      | 'refreshCurrentSession'
      | 'resyncRuntimeTranscript'
      | 'loadInitialMessages'
      | 'bumpProjectionVersion'
      | 'isFocusedTarget'
    >,
    Pick<TranscriptRouting, 'removeTurnFromSession' | 'hasVisibleAssistantBlocks'>,
    Pick<CommandEventRegistry, 'rememberCommandEvent' | 'rescopeSessionCommandEventToComposer'> {
  focusedViewId: Readonly<Ref<string>>
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  assistantStreams: AssistantStreamRegistry
  firstSend: FirstSendTracker
  chatViews: ChatViewRegistry
  /**
   * Listed on its own because it goes by another name here than in ChatViews, which Pick can't
   * express.
   */
  promoteDraftView: ChatViews['promoteDraftChatView']
  sessionList: Pick<SessionList, 'knownSessionSummary' | 'upsertSession'>
  touchSessionInList: SessionList['touchSessionInList']
  onRuntimeSnapshotReconnected: (botId: string, sessionId: string, run: ReconnectedRun) => void
  leaveDeletedSession: (botId: string, sessionId: string) => void
  /**
   * When its handleControlAck returns false, the acknowledgement did not match an abort or
   * decision that it was holding.
   */
  decisions: ChatDecisions
  /**
   * Typed inputs are kept under the control id of their request, which is how an acknowledgement
   * can release them or give them back.
   */
  unsentInputs: UnsentInputs
  connectionLostMessage: () => string
  /**
   * The failure may be undefined, as when decisions are refused for want of a connection.
   */
  showError: (message: string, failure: unknown) => void
  realtime: ChatRealtimeController
  /**
   * Ids must not repeat while a request is pending: decisions and aborts are held in maps by this
   * id, and a second entry would replace the first.
   */
  createControlId: () => string
  sendFailedMessage: () => string
  sendOutcomeUnknownMessage: () => string
  workdirMismatchMessage: () => string
  /**
   * May return an empty text, which the decisions take to mean that nothing is to be shown.
   */
  resolveErrorMessage: (failure: unknown, fallback: string) => string
}

/** Turns the server's frames and every change of a run into what the chat store shows. */
export interface RuntimeIntegration extends Pick<
  RuntimeAbortController,
  'abort' | 'abortAllAssistantStreams'
> {
  handleWebSocketEvent: (frame: ChatEventFrame, sourceBotId?: string) => void
  handleProjection: (botId: string, sessionId: string, change: RuntimeProjectionChange) => void
  prepareSessionRuntime: (botId: string, sessionId: string, commit: CommitInitialHistory) => Promise<void>
  /**
   * Kept apart from abandoned requests, since a lost line alone need not undo an answer: an
   * approval given just before can still stand after the reconnect.
   */
  handleWebSocketClosed: (botId: string) => void
  /** Fails the sends and takes the decisions back. */
  handleRequestsAbandoned: (botId: string, requests: UnacknowledgedRequests) => void
  watchFirstSendConfirmation: (invocationId: string, uploadBytes: number) => () => void
}
