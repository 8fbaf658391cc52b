/*
 * Joins the handlers of live events, projections and aborts into one object. The abort controller
 * is created first because the first-send confirmation needs it, and both go with the run changes
 * into the server event handler. Only the settling of abandoned requests is written out here.
 */
import { createFirstSendConfirmation } from '../send/first-send-confirmation'
import type { RuntimeIntegration, RuntimeIntegrationDeps } from './integration-types'
import { createRunChanges } from './run-changes'
import { createRuntimeAbortController } from './runtime-abort'
import { unansweredFailure } from '../send/send-failures'
import { createServerEvents } from './server-events'

export function createRuntimeIntegration(deps: RuntimeIntegrationDeps): RuntimeIntegration {
  const aborts = createRuntimeAbortController(deps)
  const confirmation = createFirstSendConfirmation(deps, aborts)
  const runs = createRunChanges(deps)
  return {
    handleWebSocketEvent: createServerEvents(deps, aborts, confirmation, runs),
    handleProjection: runs.handleProjection,
    prepareSessionRuntime: runs.prepareSessionRuntime,
    handleWebSocketClosed: confirmation.handleWebSocketClosed,
    watchFirstSendConfirmation: confirmation.watchFirstSendConfirmation,
    handleRequestsAbandoned(_botId, { invocationIds, controlIds, untransmittedIds }) {
      for (const invocationId of invocationIds) {
        // The flag is false for an id listed in `untransmittedIds`, so a request that never went
        // out can fail differently from one left unanswered.
        const failure = unansweredFailure(deps, !untransmittedIds.includes(invocationId))
        deps.assistantStreams.rejectAssistantStream(invocationId, failure)
      }
      deps.decisions.abandon(controlIds)
    },
    abort: aborts.abort,
    abortAllAssistantStreams: aborts.abortAllAssistantStreams,
  }
}
