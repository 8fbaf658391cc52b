/** Retries or edits the latest message. The old turns come back when the new run never begins. */
import { hasUserAttachments } from '../../chat-list.normalize'
import { keepTrying } from './keep-trying'
import { asError, describeFailure, notConnected, runChoices } from './message-send'
import { failureStage, StreamFailureError } from './send-failures'
import type { ChatSend, ChatSendDeps } from './send-types'
import { isDropped } from './stop-outcome'
import { hasUserTurnForAssistant, isUserInLatestTurn } from '../transcript/transcript-queries'
import type {
  ChatAssistantTurn,
  ChatMessage,
  ChatUserTurn,
  ChatViewTargetInput,
  EditMessageFrame,
  RetryMessageFrame,
  RunOptions,
  SendMessageResult,
} from '../types'

/**
 * Returned before the transcript is touched, a frame is sent or an input is kept, so a refusal
 * leaves nothing to undo.
 */
const REFUSED: SendMessageResult = { ok: false, stage: 'startup' }

interface Replacement {
  botId: string
  sessionId: string
  /**
   * The turn from which the tail is cut: the assistant turn for a retry, the user turn for an
   * edit.
   */
  replaced: ChatMessage
  /**
   * Set for an edit only; a retry leaves the user's message in place.
   */
  userTurn?: ChatUserTurn
  assistantTurn: ChatAssistantTurn
  frame: RetryMessageFrame | EditMessageFrame
  options: RunOptions
}

/**
 * Both methods check that the turn is still the latest, build optimistic turns and a frame around
 * one invocation id, and leave the exchange to `replace`. Only an edit has text to lose, so only
 * it keeps an input and settles that once the result is known.
 */
export function createTurnReplacement(
  deps: ChatSendDeps,
): Pick<ChatSend, 'retryLatestAssistant' | 'editLatestUser'> {
  const { views, routing, realtime, assistantStreams } = deps

  /** The chat, if its latest turn may be replaced now. */
  function replaceableChat(requested: ChatViewTargetInput | undefined) {
    const target = views.normalizeTarget(requested)
    const { sessionId } = target
    if (!sessionId || deps.targets.readOnlyFor(target) || views.isChatViewStreaming(target)) return undefined
    const transcript = views.transcriptForTarget(target)
    // Refuses while messages are loading, and otherwise returns the session id narrowed to a
    // non-empty string.
    return transcript.loadingMessages.value ? undefined : { ...target, sessionId, transcript }
  }

  // Shows the new turns at once, then sends the frame and waits for the run to end. A missing
  // connection is thrown inside the `try`, so it takes the same way back as a run that fails at
  // startup.
  async function replace(replacement: Replacement): Promise<SendMessageResult> {
    const { botId, sessionId, replaced, userTurn, assistantTurn, frame, options } = replacement
    const transcript = views.transcriptForTarget({ ...options.target, botId, sessionId })
    const isSameUser = deps.userScopeGeneration.begin()
    deps.sessions.moveSessionToTop(sessionId)
    // Has to come before the tail is replaced, while `transcript.messages` still holds the old
    // turns.
    const undoForkAnchor = deps.sessions.updateForkAnchorForReplacedMessage(
      sessionId,
      replaced,
      transcript.messages,
    )
    const made = userTurn ? [userTurn, assistantTurn] : [assistantTurn]
    const oldTurns = transcript.replaceTailFromTurn(replaced, made)
    try {
      if (!realtime.ensureWebSocket(botId)) throw notConnected()
      // Tracking starts before the frame goes out, so that no event of the run can arrive without
      // a stream to receive it.
      const completion = assistantStreams.trackAssistantStream({
        invocationId: frame.invocation_id,
        assistantTurn,
        replacesTurn: true,
        botId,
        sessionId,
        onModelPreferenceSettled: options.onModelPreferenceSettled,
      })
      if (!realtime.sendWebSocketMessage(botId, frame)) {
        // The frame never left, so no run will end this stream; it is dropped before the error is
        // thrown.
        assistantStreams.discardAssistantStream(frame.invocation_id)
        throw notConnected()
      }
      await completion
    } catch (thrown) {
      const failure = asError(thrown)
      const showsOutput = routing.hasVisibleAssistantBlocks(assistantTurn)
      const stage =
        failure instanceof StreamFailureError ? failure.stage : failureStage(assistantTurn, true, showsOutput)
      // After a sign-out or a change of team the transcript is left alone, and the empty error
      // gives the user nothing to read.
      if (!isSameUser()) return { ok: false, stage, error: '' }
      // Only a run that never began brings back the old turns and the fork anchor. Once it has
      // begun, the new turns stay and the failure is written into them.
      if (stage === 'startup') {
        undoForkAnchor?.()
        views.sessionTranscript(botId, sessionId).restoreTailFromOptimistic(userTurn, assistantTurn, oldTurns)
      } else routing.finalizeStreamFailure(assistantTurn, failure)
      // A stop can come too late: the server may have replaced the turns all the same.
      void keepTrying(() => views.refreshCurrentSession(botId, sessionId), isSameUser)
      return { ok: false, stage, ...describeFailure(failure, deps.sendFailedMessage()) }
    }
    // If the run was stopped elsewhere before its reply began, the server has the old turns again.
    let isUndone = false
    // `isUndone` becomes true only when a read of the history shows that the exchange is missing,
    // so a normal reply, which has output, ends as `ok: true`.
    const exchange = { botId, sessionId, assistantTurn, isSameUser }
    await keepTrying(async () => (isUndone = await isDropped(deps, exchange)), isSameUser)
    // The run is over by now, so a failed refresh is logged and does not change the result.
    await views
      .refreshCurrentSession(botId, sessionId)
      .catch((error: unknown) => console.error('Failed to refresh session messages:', error))
    // A dropped exchange counts as a startup failure with an empty error, which lets an edit give
    // its text back without reporting a fault.
    return isUndone ? { ok: false, stage: 'startup', error: '' } : { ok: true }
  }

  return {
    async retryLatestAssistant(turnId, options = {}) {
      const chat = replaceableChat(options.target)
      const replaced = chat?.transcript.findTurnByTurnId(turnId, 'assistant')
      if (!chat || !replaced) return REFUSED
      const { botId, sessionId, transcript } = chat
      // The answer must be the last one visible and have a user turn to answer, because the frame
      // names only the turn and carries no text.
      const isRetryable =
        transcript.isLatestVisibleAssistantTurn(replaced) &&
        hasUserTurnForAssistant(transcript.messages, replaced)
      if (!isRetryable) return REFUSED
      const invocation_id = deps.createInvocationId()
      return replace({
        botId,
        sessionId,
        replaced,
        assistantTurn: transcript.createOptimisticAssistantTurn(invocation_id),
        frame: {
          type: 'retry_message',
          invocation_id,
          session_id: sessionId,
          turn_id: turnId,
          ...runChoices(options),
        },
        options,
      })
    },

    async editLatestUser(turnId, newText, options = {}) {
      // The trimmed text is sent, but the text as typed is kept for restoring: ` hi ` goes out as
      // `hi` and comes back as ` hi `.
      const text = newText.trim()
      const chat = replaceableChat(options.target)
      const replaced = chat?.transcript.findTurnByTurnId(turnId, 'user')
      if (!text || !chat || !replaced) return REFUSED
      const { botId, sessionId, transcript } = chat
      // Messages with attachments are refused, as the edit is built from text alone.
      const isEditable =
        transcript.isLatestVisibleUserTurn(replaced) &&
        isUserInLatestTurn(transcript.messages, replaced) &&
        !hasUserAttachments(replaced)
      if (!isEditable) return REFUSED
      const invocation_id = deps.createInvocationId()
      const isSameUser = deps.userScopeGeneration.begin()
      const composerScope = `${botId}:${chat.viewId}`
      const input = { id: invocation_id, botId, sessionId, composerScope, restoreInput: newText }
      // Taken before the wait, so that a text remembered later is sorted by when it was written
      // and not by when it failed.
      const writtenAt = Date.now()
      // Kept before anything is sent, under the invocation id, so that `remember` or `release`
      // below settles this same entry.
      deps.unsentInputs.keep(input)
      const result = await replace({
        botId,
        sessionId,
        replaced,
        userTurn: transcript.createOptimisticUserTurn(text, undefined, invocation_id),
        assistantTurn: transcript.createOptimisticAssistantTurn(invocation_id),
        frame: {
          type: 'edit_message',
          invocation_id,
          session_id: sessionId,
          turn_id: turnId,
          text,
          ...runChoices(options),
        },
        options,
      })
      // For another user the kept input is neither remembered nor released here.
      if (!isSameUser()) return result
      const { ok, stage, error = '', ...ids } = result
      // Don't reopen the editor of a turn that is no longer the latest.
      const isTurnGone = result.errorCode?.startsWith('session_runtime.turn_') ?? false
      // `reopenEditor` is called only for a startup failure whose turn still stands. If it returns
      // true, the editor has the text and the kept copy is released; if it returns false or is
      // absent, the text is remembered instead.
      const isInputRemembered = stage === 'startup' && (isTurnGone || !options.reopenEditor?.())
      if (isInputRemembered) deps.unsentInputs.remember({ ...input, ...ids, writtenAt, error })
      else deps.unsentInputs.release(invocation_id)
      // A failed result carries the typed text in either case; `isInputRemembered` tells the
      // caller whether the store holds it too.
      return ok ? result : { ...result, restoreInput: newText, isInputRemembered }
    },
  }
}
