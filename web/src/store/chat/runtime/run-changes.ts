/** Follows the runs of the shown sessions: puts their output into the transcripts, and ends the sends that wait. */
import type { AssistantStream } from '../send/assistant-streams'
import { keepTrying } from '../send/keep-trying'
import type { RuntimeIntegration, RuntimeIntegrationDeps } from './integration-types'
import { isRuntimeRunActive } from './run-status'
import type { RuntimeProjectionChange } from './runtime-client'
import { failureStage, StopError, StreamFailureError } from '../send/send-failures'
import { isSessionGone } from '../sessions/session-gone'
import type { RunView, RuntimeProjection } from '../types'
import type { ChatView } from '../views/chat-view'

/** An accepted run appears within moments. One that doesn't was over before it could be followed. */
const RUN_APPEARANCE_MS = 5000

export interface RunChanges extends Pick<RuntimeIntegration, 'handleProjection' | 'prepareSessionRuntime'> {
  /** Ends an accepted send whose run never appears. */
  expectRun: (stream: AssistantStream) => void
}

export function createRunChanges(deps: RuntimeIntegrationDeps): RunChanges {
  const { assistantStreams, chatViews, realtime } = deps
  /** Sends whose run has appeared. Once the session shows another run, theirs is over. */
  const followed = new WeakSet<AssistantStream>()
  /** Sends whose run has not appeared in time, with what was known of their session then. */
  const overdue = new WeakMap<AssistantStream, RuntimeProjection | undefined>()

  const isRunOf = ({ runId, invocationId }: AssistantStream, run: RunView | null) =>
    !!run && (run.run_id === runId || run.invocation_id === invocationId)

  /** Ends the sends whose run is over, also when nobody saw its end: the next run can begin in the same moment. */
  function settleSends(botId: string, sessionId: string, projection: RuntimeProjection) {
    const run = projection.currentRunView
    for (const stream of assistantStreams.assistantStreamsForSession(botId, sessionId)) {
      const { invocationId } = stream
      if (isRunOf(stream, run)) {
        followed.add(stream)
        deps.unsentInputs.release(invocationId)
        // The run can be over before its acceptance arrives.
        stream.assistantTurn.turnId ||= run!.turn_id
        if (!isRuntimeRunActive(run!.status)) settle(stream, run!)
      } else if (followed.has(stream) || answersOverdue(stream, projection)) {
        assistantStreams.resolveAssistantStream(invocationId)
      } else if (stream.runId) expectRun(stream)
    }
  }

  /** Asks the server for a snapshot if the run doesn't appear. Silence proves nothing, as the socket may be dead. */
  function expectRun(stream: AssistantStream) {
    const { invocationId, sessionId } = stream
    setTimeout(() => {
      const isWaiting = assistantStreams.getAssistantStream(invocationId) === stream
      if (!isWaiting || followed.has(stream) || overdue.has(stream)) return
      overdue.set(stream, realtime.runtimeProjection(sessionId))
      realtime.refreshSessionRuntime(sessionId)
    }, RUN_APPEARANCE_MS)
  }

  /** Whether the projection answers that request. One that waited for the first history page may be older than it. */
  const answersOverdue = (stream: AssistantStream, projection: RuntimeProjection) =>
    overdue.has(stream) &&
    projection !== overdue.get(stream) &&
    projection === realtime.runtimeProjection(stream.sessionId)

  function settle({ invocationId, assistantTurn, replacesTurn }: AssistantStream, run: RunView) {
    if (run.status === 'completed') return assistantStreams.resolveAssistantStream(invocationId)
    const message = deps.resolveErrorMessage(run, deps.sendFailedMessage())
    const showsOutput = run.messages.some(({ type }) => type !== 'status')
    const failure =
      run.status === 'aborted'
        ? new StopError('ended', message)
        : new StreamFailureError(message, failureStage(assistantTurn, replacesTurn, showsOutput), run)
    assistantStreams.rejectAssistantStream(invocationId, failure)
  }

  /** Reloads the transcript, and retries until that works: the last words of a reply are in the history only. */
  async function refresh(view: ChatView, sessionId: string, change?: RuntimeProjectionChange) {
    await keepTrying(
      () =>
        change
          ? deps.resyncRuntimeTranscript(view.botId, sessionId, change.current.transcript)
          : deps.refreshCurrentSession(view.botId, sessionId),
      () => chatViews.entries().includes(view),
    )
    deps.releaseHiddenSessionView(view)
  }

  function handleProjection(botId: string, sessionId: string, change: RuntimeProjectionChange) {
    const view = chatViews.getSession(botId, sessionId)
    const { currentRunView: run, transcript } = change.current
    const previous = change.previous.currentRunView
    deps.bumpProjectionVersion()
    const isPlaced = !view || run?.configuration_only || view.transcript.applyRuntimeTranscript(transcript)
    deps.decisions.observeRun(sessionId, run, change.event.type === 'runtime_delta' ? previous : undefined)
    settleSends(botId, sessionId, change.current)

    const isActive = isRuntimeRunActive(run?.status)
    const ended = endedRun(previous, run)
    if (view && (ended || !isPlaced)) void refresh(view, sessionId, isPlaced ? undefined : change)
    else if (ended) deps.touchSessionInList(sessionId, ended.updated_at)
    if (change.reconnected && !run?.configuration_only) {
      const alreadyRefreshedMessages = !!view && (!!ended || !isPlaced)
      deps.onRuntimeSnapshotReconnected(botId, sessionId, {
        hasActiveRun: isActive,
        alreadyRefreshedMessages,
      })
    }
  }

  async function prepareSessionRuntime(
    botId: string,
    sessionId: string,
    commit: Parameters<RuntimeIntegration['prepareSessionRuntime']>[2],
  ) {
    try {
      await deps.loadInitialMessages(botId, sessionId, commit)
    } catch (failure) {
      if (!isSessionGone(failure)) throw failure
      deps.leaveDeletedSession(botId, sessionId)
    } finally {
      reattachSends(botId, sessionId)
    }
  }

  /** Puts the replies that pending sends wait for back into a rebuilt view, unless the history has them already. */
  function reattachSends(botId: string, sessionId: string) {
    const transcript = chatViews.getSession(botId, sessionId)?.transcript
    const waiting = assistantStreams.assistantStreamsForSession(botId, sessionId)
    if (!transcript || waiting.length === 0) return
    for (const { assistantTurn } of waiting) {
      const stored = transcript.findTurnByTurnId(assistantTurn.turnId ?? '', 'assistant')
      if (!stored?.settled) transcript.reattachTurnToSession(assistantTurn)
    }
    const projection = realtime.runtimeProjection(sessionId)
    if (projection) transcript.applyRuntimeTranscript(projection.transcript)
  }

  return { handleProjection, prepareSessionRuntime, expectRun }
}

/** The run that this change ended. A run that arrives ended counts too, since its last words are not shown yet. */
function endedRun(previous: RunView | null, run: RunView | null): RunView | null {
  const isReply = (each: RunView | null): each is RunView => !!each && !each.configuration_only
  const wasActive = isReply(previous) && isRuntimeRunActive(previous.status)
  if (previous?.run_id !== run?.run_id && wasActive) return previous
  if (!run) return isReply(previous) ? previous : null
  const isNews =
    isReply(run) && !isRuntimeRunActive(run.status) && (previous?.run_id !== run.run_id || wasActive)
  return isNews ? run : null
}
