/** Handles the frames of the chat socket, apart from those of a followed run. */
import { apiErrorCorrelation } from '@/lib/api-error'
import type { AssistantStream } from '../send/assistant-streams'
import type { FirstSendConfirmation } from '../send/first-send-confirmation'
import { commandActionErrorMessage } from '../messages'
import { stringRecord } from '@/utils/records'
import type { RuntimeIntegrationDeps } from './integration-types'
import type { RunChanges } from './run-changes'
import type { RuntimeAbortController } from './runtime-abort'
import { fillRunErrorDetails } from './runtime-transcript-merge'
import {
  CommandStreamError,
  failureStage,
  StreamFailureError,
  unansweredFailure,
} from '../send/send-failures'
import { isSessionGone } from '../sessions/session-gone'
import type {
  ChatEventFrame,
  CommandErrorEvent,
  CommandEvent,
  ErrorFrame,
  RunAcceptedFrame,
  RunRejectedFrame,
  SessionCreatedFrame,
} from '../types'

/**
 * `sourceBotId` names the bot whose socket delivered the frame. It may be left out, and then
 * counts as empty.
 */
export type HandleWebSocketEvent = (frame: ChatEventFrame, sourceBotId?: string) => void

/**
 * The returned handler matches frames to sends through the registry in `assistantStreams`. A send
 * found there is updated or rejected. One that has ended can still have a stop passed on or its
 * reply annotated.
 */
export function createServerEvents(
  deps: RuntimeIntegrationDeps,
  aborts: RuntimeAbortController,
  confirmation: FirstSendConfirmation,
  { expectRun }: Pick<RunChanges, 'expectRun'>,
): HandleWebSocketEvent {
  const { assistantStreams, firstSend, realtime, chatViews, currentBotId, focusedViewId } = deps

  // Uses `||`, so an empty string falls through as well: the send's own bot, then the socket's,
  // then the selected one. With `''` known and `'b2'` as source, the result is `'b2'`.
  const botOf = (known: string | undefined, sourceBotId: string) => known || sourceBotId || currentBotId.value

  /** Ends a refused send. If its message went out twice, the server may have accepted it the first time. */
  function reject({ invocationId }: AssistantStream, refusal: StreamFailureError) {
    // A refusal of the second copy says nothing about the first, so a resent message fails with
    // `unansweredFailure` instead of this refusal.
    const failure = firstSend.isResent(invocationId) ? unansweredFailure(deps, true) : refusal
    assistantStreams.rejectAssistantStream(invocationId, failure)
  }

  function onSessionCreated(frame: SessionCreatedFrame, sourceBotId: string) {
    const { session_id: reported, invocation_id: invocationId = '', workdir_id: workdirId = '' } = frame
    if (!reported) return
    const stream = assistantStreams.getAssistantStream(invocationId)
    // The send is over, but a stop may still be waiting for its session to be known.
    if (!stream) return aborts.replayDeferredAbort(invocationId, reported)
    const botId = botOf(stream.botId, sourceBotId)
    if (!botId) return

    // The first session recorded for an invocation wins. If a resent message reports `second`
    // after `first`, `sessionId` stays `first`, so the steps below must use it and not `reported`.
    const sessionId = assistantStreams.recordCreatedSession(invocationId, reported) || reported
    const requestedWorkdirId = firstSend.requestedWorkdirFor(invocationId)
    // Without a requested workdir, any answer passes. With one, a frame that lacks `workdir_id`
    // counts as a mismatch, since it reads as empty.
    if (requestedWorkdirId && requestedWorkdirId !== workdirId) {
      realtime.forgetWebSocketRequest(botId, invocationId)
      // The stop goes before the rejection, because rejecting removes the send, and with it the
      // bot and session, from the registry.
      aborts.abortRun(invocationId)
      const failure = new StreamFailureError(deps.workdirMismatchMessage(), 'startup', frame)
      return assistantStreams.rejectAssistantStream(invocationId, failure)
    }
    firstSend.admit(invocationId, sessionId, workdirId)
    realtime.bindWebSocketRequestSession(botId, invocationId, sessionId)
    aborts.replayDeferredAbort(invocationId, sessionId)
    confirmation.openConfirmedChat(invocationId, sourceBotId)
  }

  function onRunAccepted(frame: RunAcceptedFrame, sourceBotId: string) {
    const {
      invocation_id: invocationId = '',
      run_id: runId = '',
      turn_id: turnId,
      session_id: sessionId = '',
    } = frame
    // `bindRunId` returns nothing without a turn id, and the reply could not be tied to its turn,
    // so the send ends here.
    if (!turnId) {
      const failure = new StreamFailureError(deps.sendFailedMessage(), 'startup', frame)
      return assistantStreams.rejectAssistantStream(invocationId, failure)
    }
    // Binding also consumes a stop that was requested earlier. A second call would report
    // `abortRequested: false`, so this one result is kept for `recordAcceptedAbort` below.
    const accepted = assistantStreams.bindRunId(invocationId, runId, turnId)
    deps.unsentInputs.release(invocationId)
    firstSend.accept(invocationId)
    confirmation.openConfirmedChat(invocationId, sourceBotId)

    // `accepted` can name the bot even after the send has ended, because a waiting stop stored it.
    const botId = botOf(accepted?.botId, sourceBotId)
    const stream = assistantStreams.getAssistantStream(invocationId)
    if (stream) expectRun(stream)
    if (botId && sessionId) {
      // A live send gets a view if there is none. For an ended one, only an existing view is
      // updated.
      const view = stream
        ? chatViews.getOrCreate({ botId, sessionId, viewId: focusedViewId.value })
        : chatViews.getSession(botId, sessionId)
      view?.transcript.bindRuntimeTurn(invocationId, turnId, runId, frame.turn_position)
    }
    // Stays outside the session check, so an early stop is passed on even if the frame names no
    // session.
    aborts.recordAcceptedAbort(accepted, sourceBotId, sessionId)
  }

  // Serves `run_rejected` as well as `error`, as long as the send is still tracked.
  function onRefusal(stream: AssistantStream, frame: RunRejectedFrame | ErrorFrame) {
    const { assistantTurn, replacesTurn, botId, sessionId } = stream
    // Visibility and stage are read before the turn may be removed from its session.
    const showsOutput = deps.hasVisibleAssistantBlocks(assistantTurn)
    const stage = failureStage(assistantTurn, replacesTurn, showsOutput)
    // A reply whose run had begun stays, and shows the error.
    const hasBegun = frame.type === 'error' && !!assistantTurn.runtimeRunId
    // With no visible output, a `run_rejected` removes the turn, while an `error` removes it only
    // if no run id was bound to it.
    if (!showsOutput && !hasBegun) deps.removeTurnFromSession(assistantTurn)
    const message = deps.resolveErrorMessage(frame, deps.sendFailedMessage())
    reject(stream, new StreamFailureError(message, stage, frame))
    if (sessionId && isSessionGone(frame)) deps.leaveDeletedSession(botId, sessionId)
  }

  /** Ends the sends of a session that was deleted elsewhere: the server reports nothing more of their runs. */
  function onSessionGone(botId: string, sessionId: string, frame: ErrorFrame) {
    const message = deps.resolveErrorMessage(frame, deps.sendFailedMessage())
    // The list is a copy, so rejecting a send, which deletes it from the registry, doesn't disturb
    // the loop. It is empty if either id is.
    for (const { invocationId } of assistantStreams.assistantStreamsForSession(botId, sessionId)) {
      const failure = new StreamFailureError(message, 'startup', frame)
      assistantStreams.rejectAssistantStream(invocationId, failure)
    }
    if (botId && sessionId) deps.leaveDeletedSession(botId, sessionId)
  }

  function onError(frame: ErrorFrame, sourceBotId: string) {
    // A known run id outranks the frame's `invocation_id`: if `r1` was bound to `a`, an error with
    // `r1` and `b` goes to `a`.
    const stream = assistantStreams.getAssistantStream(assistantStreams.invocationIdForEvent(frame))
    if (stream) return onRefusal(stream, frame)
    // Comes after the stream check, since `onRefusal` leaves a deleted session itself.
    if (isSessionGone(frame)) {
      return onSessionGone(sourceBotId, frame.session_id ?? '', frame)
    }
    // The send has ended already: add the details of this error to its reply.
    const view = chatViews.getSession(sourceBotId, frame.session_id ?? '')
    if (!view) return
    const { requestId, traceId } = apiErrorCorrelation(frame)
    fillRunErrorDetails(view.transcript.messages, frame.run_id ?? '', {
      code: frame.code || undefined,
      content: deps.resolveErrorMessage(frame, deps.sendFailedMessage()),
      args: stringRecord(frame.args),
      request_id: requestId,
      trace_id: traceId,
    })
  }

  function onCommandEvent(event: CommandEvent, sourceBotId: string) {
    const stream = assistantStreams.getAssistantStream(event.invocation_id ?? '')
    // Remembered even when no send is tracked. The session comes from the event first, but bot and
    // composer scope come from the send first.
    deps.rememberCommandEvent(event, {
      botId: stream?.botId || sourceBotId,
      sessionId: event.session_id || stream?.sessionId,
      composerScope: stream?.composerScope || event.composer_scope,
    })
    // An error ends the send. A result only marks it as answered, and it stays in the registry.
    if (stream && isCommandError(event)) {
      reject(stream, new CommandStreamError(commandActionErrorMessage(event), event))
    } else if (stream) {
      stream.isAnswered = true
      deps.unsentInputs.release(stream.invocationId)
    }
  }

  return (frame, sourceBotId = '') => {
    switch (frame.type) {
      case 'control_ack':
        // `void` drops the handler's result, so the dispatcher doesn't wait for it.
        return void deps.decisions.handleControlAck(frame)
      case 'session_created':
        return onSessionCreated(frame, sourceBotId)
      case 'model_preference_settled':
        return assistantStreams.settleModelPreference(frame)
      case 'run_accepted':
        return onRunAccepted(frame, sourceBotId)
      case 'run_rejected': {
        // Unlike an `error`, a rejection without a tracked send is dropped.
        const stream = assistantStreams.getAssistantStream(frame.invocation_id ?? '')
        return stream && onRefusal(stream, frame)
      }
      case 'command_result':
      case 'command_error':
        return onCommandEvent(frame, sourceBotId)
      case 'error':
        return onError(frame, sourceBotId)
    }
  }
}

const isCommandError = (event: CommandEvent): event is CommandErrorEvent => event.type === 'command_error'
