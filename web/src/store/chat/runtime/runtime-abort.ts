import type { AcceptedRun, AssistantStream, AssistantStreamRegistry } from '../send/assistant-streams'
import type { ChatDecisions } from './decisions'
import type { FirstSendTracker } from '../send/first-send'
import type { ChatRealtimeController } from './realtime'
import { isRuntimeRunActive } from './run-status'
import { StopError } from '../send/send-failures'
import type { ChatAssistantTurn, ChatViewTarget, ChatViewTargetInput } from '../types'
import type { ChatViewRegistry } from '../views/view-registry'

export interface RuntimeAbortDeps {
  assistantStreams: AssistantStreamRegistry
  decisions: Pick<ChatDecisions, 'trackAbort'>
  realtime: Pick<
    ChatRealtimeController,
    'abortWebSocketRun' | 'withdrawWebSocketRequest' | 'runtimeProjection'
  >
  chatViews: Pick<ChatViewRegistry, 'prune'>
  firstSend: Pick<FirstSendTracker, 'entryFor'>
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  hasVisibleAssistantBlocks: (turn: ChatAssistantTurn) => boolean
  createControlId: () => string
  connectionLostMessage: () => string
  showError: (message: string, failure: unknown) => void
}

/** Stops runs, and ends the sends that wait for them. */
export interface RuntimeAbortController {
  /** With `awaitOutcome`, a send whose reply shows nothing yet ends as the server decides. */
  abort: (target?: ChatViewTargetInput, options?: { awaitOutcome?: boolean }) => void
  /** Ends all sends, and with `stopRuns` also the runs that they wait for. */
  abortAllAssistantStreams: (options: { stopRuns: boolean }) => void
  abortRun: (invocationId: string) => boolean
  replayDeferredAbort: (invocationId: string, sessionId: string) => void
  recordAcceptedAbort: (accepted: AcceptedRun | undefined, sourceBotId: string, sessionId: string) => void
}

/** How long a stopped send may wait for the server's decision. */
const STOP_CONFIRM_TIMEOUT_MS = 15_000

export function createRuntimeAbortController(deps: RuntimeAbortDeps): RuntimeAbortController {
  const { assistantStreams, realtime } = deps
  /** Stops of runs whose session is not known yet, by invocation. */
  const deferredAborts = new Map<string, { runId: string; botId: string }>()

  function sendAbortControl(runId: string, botId: string, sessionId: string): boolean {
    const controlId = deps.createControlId()
    const isSent = realtime.abortWebSocketRun(runId, botId, sessionId, controlId)
    if (isSent) deps.decisions.trackAbort(controlId, sessionId, runId)
    return isSent
  }

  function abortRun(invocationId: string): boolean {
    const runId = assistantStreams.requestAbort(invocationId)
    if (!runId) return true
    const stream = assistantStreams.getAssistantStream(invocationId)
    if (stream?.sessionId) return sendAbortControl(runId, stream.botId, stream.sessionId)
    deferredAborts.set(invocationId, { runId, botId: stream?.botId ?? '' })
    return true
  }

  function streamsToStop(target: ChatViewTargetInput | undefined): AssistantStream[] {
    const { botId, sessionId, viewId } = deps.normalizeTarget(target)
    if (sessionId) return assistantStreams.assistantStreamsForSession(botId, sessionId)
    const unbound = assistantStreams.activeUnboundInvocationIds(botId, target && `${botId}:${viewId}`)
    // The first message may have its session already while the view still is a draft.
    const first = deps.firstSend.entryFor({ botId, viewId })?.invocationId ?? ''
    return [...new Set([...unbound, first])].flatMap((id) => assistantStreams.getAssistantStream(id) ?? [])
  }

  /** Stops the run of the session, also one that another user started. `isTold`: the stop was sent. */
  function abortSessionRun(target: ChatViewTargetInput | undefined) {
    const { botId, sessionId } = deps.normalizeTarget(target)
    const run = sessionId && realtime.runtimeProjection(sessionId)?.currentRunView
    if (!run || !isRuntimeRunActive(run.status)) return undefined
    return { run, isTold: sendAbortControl(run.run_id, botId, sessionId) }
  }

  /** Lets the send wait for the outcome of its stop; false when there is none to wait for. */
  function awaitStopOutcome({ invocationId, replacesTurn, assistantTurn }: AssistantStream): boolean {
    if (replacesTurn || deps.hasVisibleAssistantBlocks(assistantTurn)) return false
    if (!assistantStreams.markStopping(invocationId)) return false
    setTimeout(() => {
      if (!assistantStreams.getAssistantStream(invocationId)?.stopping) return
      assistantStreams.clearStopping(invocationId)
      assistantStreams.rejectAssistantStream(invocationId, new StopError('open'))
    }, STOP_CONFIRM_TIMEOUT_MS)
    return true
  }

  /** False when the stop could not be sent. */
  function stopStream(stream: AssistantStream, isTold: boolean, awaitOutcome: boolean) {
    const { invocationId, botId, runId } = stream
    const isUnsent = stream.isUnsent || (!runId && realtime.withdrawWebSocketRequest(botId, invocationId))
    const isAsked = isUnsent || isTold || abortRun(invocationId)
    if (awaitOutcome && isAsked && !isUnsent && awaitStopOutcome(stream)) return true
    assistantStreams.clearStopping(invocationId)
    assistantStreams.rejectAssistantStream(invocationId, new StopError(isUnsent ? 'unsent' : 'open'))
    return isAsked
  }

  return {
    abort(target, { awaitOutcome = false } = {}) {
      const stopped = abortSessionRun(target)
      let isHeard = stopped?.isTold !== false
      for (const stream of streamsToStop(target)) {
        const isItsRun =
          stream.runId === stopped?.run.run_id || stream.invocationId === stopped?.run.invocation_id
        if (!stopStream(stream, isItsRun && stopped?.isTold === true, awaitOutcome)) isHeard = false
      }
      // A stop is not kept for the next connection, so the user has to know that the run goes on.
      if (awaitOutcome && !isHeard) deps.showError(deps.connectionLostMessage(), undefined)
      deps.chatViews.prune()
    },

    abortAllAssistantStreams({ stopRuns }) {
      assistantStreams.rejectAllStreams(new StopError('dropped'), stopRuns ? abortRun : undefined)
      deferredAborts.clear()
    },

    abortRun,

    replayDeferredAbort(invocationId, sessionId) {
      const deferred = deferredAborts.get(invocationId)
      deferredAborts.delete(invocationId)
      if (deferred) sendAbortControl(deferred.runId, deferred.botId, sessionId)
    },

    recordAcceptedAbort(accepted, sourceBotId, sessionId) {
      if (!accepted?.abortRequested) return
      const { invocationId, runId } = accepted
      const botId = accepted.botId || sourceBotId
      if (sessionId) sendAbortControl(runId, botId, sessionId)
      else deferredAborts.set(invocationId, { runId, botId })
    },
  }
}
