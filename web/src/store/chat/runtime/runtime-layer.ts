/*
 * Creates the realtime controller, the decisions and the integration, and ties them together
 * although they depend on one another. Incoming events pass from the controller through its
 * callbacks to the integration, while decisions read the current run from the controller and send
 * through it. The controller comes first and reaches the other two only through functions that
 * look them up when called.
 */
import { type ChatDecisions, type ChatDecisionsDeps, createChatDecisions } from './decisions'
import type { RuntimeIntegration, RuntimeIntegrationDeps } from './integration-types'
import {
  type ChatRealtimeCallbacks,
  type ChatRealtimeController,
  type ChatRealtimeTransport,
  createChatRealtimeController,
} from './realtime'
import { createRuntimeIntegration } from './runtime-integration'

/**
 * `decisions` and `realtime` are left out because the layer creates both itself and adds them
 * before it builds the integration.
 */
export interface ChatRuntimeLayerDeps
  extends
    Omit<RuntimeIntegrationDeps, 'decisions' | 'realtime'>,
    Pick<ChatDecisionsDeps, 'transcriptForTarget' | 'unread'>,
    Pick<
      ChatRealtimeCallbacks,
      'onBotSessionsActivityEvent' | 'onActivityStreamCoverageChanged' | 'anySessionId'
    > {
  transport: ChatRealtimeTransport
}

export interface ChatRuntimeLayer {
  realtime: ChatRealtimeController
  decisions: ChatDecisions
  integration: RuntimeIntegration
}

/** The live side of the chat store: its connections, what arrives over them, and the answers that go back. */
export function createChatRuntimeLayer(deps: ChatRuntimeLayerDeps): ChatRuntimeLayer {
  const realtime = createChatRealtimeController(
    {
      // `integration` is created below, since it needs the controller. Nothing is reported before both exist.
      onWebSocketEvent: (botId, frame) => integration.handleWebSocketEvent(frame, botId),
      prepareSessionRuntime: (...session) => integration.prepareSessionRuntime(...session),
      onRuntimeProjection: (...change) => integration.handleProjection(...change),
      onWebSocketClosed: (botId) => integration.handleWebSocketClosed(botId),
      onRequestsAbandoned: (...requests) => integration.handleRequestsAbandoned(...requests),
      // Uses `decisions`, a constant declared further down, so a call while the controller is
      // still being created would throw.
      onRequestTransmitted(requestId) {
        deps.unsentInputs.markTransmitted(requestId)
        decisions.noteTransmitted(requestId)
      },
      anySessionId: deps.anySessionId,
      onBotSessionsActivityEvent: deps.onBotSessionsActivityEvent,
      onActivityStreamCoverageChanged: deps.onActivityStreamCoverageChanged,
    },
    deps.transport,
  )
  const decisions = createChatDecisions({
    ...deps,
    // Looked up at each call, so no outdated run is kept; a session without a projection or a run
    // gives null.
    currentRun: (sessionId) => realtime.runtimeProjection(sessionId)?.currentRunView ?? null,
    ensureWebSocket: realtime.ensureWebSocket,
    send: realtime.sendWebSocketMessage,
  })
  const integration = createRuntimeIntegration({ ...deps, decisions, realtime })
  return { realtime, decisions, integration }
}
