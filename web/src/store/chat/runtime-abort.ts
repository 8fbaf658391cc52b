/*
 * Declares what stopping a run needs from the rest of the chat store and what it offers in return.
 * The deps are narrowed to the few members in use, so small objects can fill them in. The factory
 * throws through `notBuiltYet` when called; until then only the types connect this part to the
 * others.
 */
import type { AcceptedRun, AssistantStreamRegistry } from './assistant-streams'
import type { ChatDecisions } from './decisions'
import type { FirstSendTracker } from './first-send'
import { notBuiltYet } from './not-built-yet'
import type { ChatRealtimeController } from './realtime'
import type { ChatAssistantTurn, ChatViewTarget, ChatViewTargetInput } from './types'
import type { ChatViewRegistry } from './view-registry'

export interface RuntimeAbortDeps {
  assistantStreams: AssistantStreamRegistry
  decisions: Pick<ChatDecisions, 'trackAbort'>
  /**
   * `abortWebSocketRun` answers false when nothing was sent and keeps no stop for a later
   * connection, so its result must not be dropped.
   */
  realtime: Pick<ChatRealtimeController, 'abortWebSocketRun' | 'runtimeProjection'>
  chatViews: Pick<ChatViewRegistry, 'prune'>
  firstSend: Pick<FirstSendTracker, 'isAwaitingConfirmation'>
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  hasVisibleAssistantBlocks: (turn: ChatAssistantTurn) => boolean
  createControlId: () => string
}

/** Stops runs, and ends the sends that wait for them. */
export interface RuntimeAbortController {
  /** With `awaitOutcome` a reply that shows nothing yet may end as the server decides, for at most 15 s. */
  abort: (target?: ChatViewTargetInput, options?: { awaitOutcome?: boolean }) => void
  abortAllAssistantStreams: () => void
  abortRun: (invocationId: string) => boolean
  replayDeferredAbort: (invocationId: string, sessionId: string) => void
  /**
   * The accepted run may be undefined, while the bot and session ids are required.
   */
  recordAcceptedAbort: (accepted: AcceptedRun | undefined, sourceBotId: string, sessionId: string) => void
}

export function createRuntimeAbortController(deps: RuntimeAbortDeps): RuntimeAbortController {
  return notBuiltYet('createRuntimeAbortController', deps)
}
