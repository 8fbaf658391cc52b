import type { ChatSocketHandle } from '@/composables/api/useChat.ws'
import { notBuiltYet } from './not-built-yet'
import type { RuntimeProjectionChange } from './runtime-client'
import type { CommitInitialHistory } from './transcript'
import type {
  ChatClientFrame,
  ChatEventFrame,
  ChatServerFrame,
  RuntimeProjection,
  SessionActivityEvent,
  UnacknowledgedRequests,
} from './types'

export interface ChatRealtimeCallbacks {
  onWebSocketEvent: (botId: string, frame: ChatEventFrame) => void
  /** Loads a session's first history page, and applies it through `commit`. */
  prepareSessionRuntime: (botId: string, sessionId: string, commit: CommitInitialHistory) => Promise<void>
  onRuntimeProjection: (botId: string, sessionId: string, change: RuntimeProjectionChange) => void
  onBotSessionsActivityEvent: (botId: string, event: SessionActivityEvent) => void
  onWebSocketClosed?: (botId: string) => void
  onActivityStreamCoverageChanged?: (botId: string, covered: boolean) => void
  /** The socket is given up with requests that nobody will ever answer: their senders have to be told. */
  onRequestsAbandoned: (botId: string, requests: UnacknowledgedRequests) => void
}

export interface RetryingStream {
  start: (attempt: (signal: AbortSignal) => Promise<void>) => void
  stop: () => void
}

export interface ChatRealtimeTransport {
  connectWebSocket: (botId: string, onStreamEvent: (frame: ChatServerFrame) => void) => ChatSocketHandle
  streamBotSessionsActivityEvents: (
    botId: string,
    signal: AbortSignal,
    onEvent: (event: SessionActivityEvent) => void,
  ) => Promise<void>
  useRetryingStream: () => RetryingStream
}

/** The live connections of the selected bot. */
export interface ChatRealtimeController {
  startWebSocket: (botId: string) => void
  stopWebSocket: () => void
  ensureWebSocket: (botId: string) => boolean
  sendWebSocketMessage: (botId: string, frame: ChatClientFrame) => boolean
  forgetWebSocketRequest: (botId: string, invocationId: string) => void
  bindWebSocketRequestSession: (botId: string, invocationId: string, sessionId: string) => void
  /** False when nothing was sent: a stop is never kept for a later connection. */
  abortWebSocketRun: (
    runId: string,
    botId: string | undefined,
    sessionId: string,
    controlId: string,
  ) => boolean
  startSessionRuntime: (botId: string, sessionId: string) => void
  /** Without arguments, all of them. */
  stopSessionRuntime: (botId?: string, sessionId?: string) => void
  startBotSessionsActivityStream: (botId: string) => void
  stopStreams: () => void
  runtimeProjection: (sessionId: string) => RuntimeProjection | undefined
}

export function createChatRealtimeController(
  callbacks: ChatRealtimeCallbacks,
  transport: ChatRealtimeTransport,
): ChatRealtimeController {
  return notBuiltYet('createChatRealtimeController', callbacks, transport)
}
