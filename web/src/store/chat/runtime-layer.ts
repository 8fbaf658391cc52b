/*
 * Describes the bundle of realtime controller, decisions and runtime integration, and what has to
 * be passed in for it. `decisions` and `realtime` are omitted from the integration's deps because
 * they are among the layer's own results. The factory throws through `notBuiltYet` when called.
 */
import type { ChatDecisions, ChatDecisionsDeps } from './decisions'
import { notBuiltYet } from './not-built-yet'
import type { ChatRealtimeCallbacks, ChatRealtimeController, ChatRealtimeTransport } from './realtime'
import type { RuntimeIntegration, RuntimeIntegrationDeps } from './runtime-integration'

export interface ChatRuntimeLayerDeps
  extends
    Omit<RuntimeIntegrationDeps, 'decisions' | 'realtime'>,
    Pick<ChatDecisionsDeps, 'transcriptForTarget' | 'connectionLostMessage' | 'showError'>,
    Pick<ChatRealtimeCallbacks, 'onBotSessionsActivityEvent' | 'onActivityStreamCoverageChanged'> {
  transport: ChatRealtimeTransport
}

export interface ChatRuntimeLayer {
  realtime: ChatRealtimeController
  decisions: ChatDecisions
  integration: RuntimeIntegration
}

export function createChatRuntimeLayer(deps: ChatRuntimeLayerDeps): ChatRuntimeLayer {
  return notBuiltYet('createChatRuntimeLayer', deps)
}
