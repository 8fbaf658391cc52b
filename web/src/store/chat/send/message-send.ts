/**
 * Sends a message, and follows it until its run has ended. From the call on `unsentInputs` has it, until the server has
 * taken it or a composer has it back. Meanwhile the transcript shows it.
 */
import { resolveApiError } from '@/lib/api-error-text'
import { requestedSkillRequestsForWire } from '../../chat-list.normalize'
import { isWebSlashInput } from './commands'
import { keepTrying } from './keep-trying'
import {
  isEmptyMessage,
  type OutgoingMessage,
  readMessage,
  refuseMessage,
  runSlashCommand,
} from './outgoing-message'
import { failureStage, isAbortError, StopError, StreamFailureError } from './send-failures'
import type { ChatSend, ChatSendDeps } from './send-types'
import {
  dropCopy,
  giveBackInput,
  restorableInput,
  settleStoppedSend,
  type EndedSend,
  takeOffScreen,
  undoStoppedSend,
} from './stop-outcome'
import type {
  ChatAssistantTurn,
  ChatUserTurn,
  ChatViewTarget,
  MessageFrame,
  RunOptions,
  SendMessageResult,
} from '../types'
import { failureMessage } from '../messages'

/** One message that is being sent. */
interface Delivery {
  readonly message: OutgoingMessage
  readonly invocationId: string
  readonly writtenAt: number
  /** The message begins a new chat. */
  readonly isFirst: boolean
  readonly assistantTurn: ChatAssistantTurn
  target: ChatViewTarget
  userTurn?: ChatUserTurn
  /** It was stopped, and its person has the text back already. */
  isBack: boolean
  /** Settles when the run has ended, or when the send is given up. */
  completion?: Promise<void>
  readonly isSameUser: () => boolean
}

/** The choices that a send, a retry and an edit carry; none of them is sent empty. */
export const runChoices = ({ modelId, reasoningEffort, workspaceTargetId }: RunOptions) => ({
  model_id: modelId || undefined,
  reasoning_effort: reasoningEffort || undefined,
  workspace_target_id: workspaceTargetId || undefined,
})

export const notConnected = () => new StreamFailureError('WebSocket is not connected', 'startup')

/** Text and ids of a failure. A stop gets no text, since the user wanted it. */
export function describeFailure(failure: Error, fallback: string) {
  if (isAbortError(failure)) return { error: '' }
  const { message, code, requestId, traceId } = resolveApiError(failure, failure.message || fallback)
  return { error: message, errorCode: code, requestId, traceId }
}

/** A refused call throws the server's plain answer. Wraps that, so that the error decoder can read the reason. */
export const asError = (thrown: unknown) =>
  thrown instanceof Error ? thrown : new StreamFailureError('', 'startup', thrown)

export function createMessageSend(deps: ChatSendDeps): ChatSend['sendMessage'] {
  const { views, routing, realtime, assistantStreams, firstSend, unsentInputs } = deps

  async function deliver(delivery: Delivery): Promise<SendMessageResult> {
    let stopWatching = () => {}
    try {
      if (delivery.isFirst && delivery.message.isExternalAgent) await makeAgentSession(delivery)
      const completion = start(delivery)
      if (!delivery.target.sessionId) {
        const uploadBytes = (delivery.message.attachments ?? []).reduce(
          (sum, file) => sum + file.base64.length,
          0,
        )
        stopWatching = deps.integration.watchFirstSendConfirmation(delivery.invocationId, uploadBytes)
      }
      await completion
    } catch (thrown) {
      stopWatching()
      // Another user may be signed in by now, and must see nothing of this message.
      if (!delivery.isSameUser()) return { ok: false, stage: 'startup', error: '' }
      const result = await fail(delivery, asError(thrown))
      // No run has begun whose end would release this session, so release it here.
      const { botId, sessionId } = delivery.target
      if (sessionId) views.releaseSessionRuntime(botId, sessionId)
      return result
    }
    stopWatching()
    return (await settle(closedSend(delivery))) ?? { ok: true, messageSent: true }
  }

  /**
   * Creates an external agent's session before the first message goes out. The message is shown, and can be stopped.
   */
  async function makeAgentSession(delivery: Delivery) {
    const { target, invocationId, message } = delivery
    showFirst(delivery, '')
    const stop = new AbortController()
    const completion = track(delivery)
    completion.catch(() => stop.abort())
    const unsent = assistantStreams.getAssistantStream(invocationId)
    if (unsent) unsent.isUnsent = true
    const making = deps.agents.sessions.ensureChatViewSession(target, message.prompt, stop.signal)
    const made = await Promise.race([making, completion])
    if (!made?.sessionId) throw new Error(failureMessage('sessionNotSelected'))
    if (unsent) unsent.isUnsent = false
    assistantStreams.recordCreatedSession(invocationId, made.sessionId)
    delivery.target = made
    views.chatView(made).clientBorn = true
  }

  function showFirst(delivery: Delivery, workdirId: string) {
    const { target, invocationId, message } = delivery
    firstSend.begin(target, invocationId, workdirId, () => show(delivery))
    // A message that activates skills is shown by its run.
    if (!message.activatesSkills) firstSend.reveal(invocationId)
  }

  function track(delivery: Delivery) {
    const { message, invocationId, assistantTurn, target } = delivery
    delivery.completion ??= assistantStreams.trackAssistantStream({
      invocationId,
      assistantTurn,
      botId: target.botId,
      sessionId: target.sessionId ?? '',
      composerScope: message.composerScope,
      viewId: target.viewId,
      onModelPreferenceSettled: message.options.onModelPreferenceSettled,
      // The text is back in the moment of the stop. What becomes of the message shows later.
      onStopAwaited() {
        const { isInputRemembered = false } = giveBackInput(deps, sendOf(delivery), { error: '' })
        delivery.isBack = isInputRemembered
      },
    })
    return delivery.completion
  }

  /** Shows the message, also when its view was reset since. */
  function show(delivery: Delivery) {
    const { message, invocationId, assistantTurn, target } = delivery
    const transcript = views.transcriptForTarget(target)
    if (!delivery.userTurn) message.options.onBeforeTurnAppend?.({ ...target })
    if (message.activatesSkills) return
    const { prompt, attachments } = message
    const userTurn = (delivery.userTurn ??= transcript.createOptimisticUserTurn(
      prompt,
      attachments,
      invocationId,
    ))
    if (!views.transcriptForTurn(userTurn)) transcript.appendToView(userTurn, assistantTurn)
  }

  /** Shows the message and sends the frame; resolves when the run ends. */
  function start(delivery: Delivery): Promise<void> {
    const { invocationId, isFirst, target } = delivery
    const { botId, sessionId, viewId } = target
    const workdirId = sessionId ? '' : deps.sessionWorkdirIdFor(botId)

    if (sessionId) {
      realtime.startSessionRuntime(botId, sessionId)
      views.recordUserSent(botId, sessionId, viewId, isFirst)
      // The list moves before one clicks there next, and not under that click.
      deps.sessions.moveSessionToTop(sessionId)
    }
    if (!isFirst) show(delivery)
    else if (sessionId) firstSend.confirm(invocationId)
    else showFirst(delivery, workdirId)

    if (!realtime.ensureWebSocket(botId)) throw notConnected()
    const completion = track(delivery)
    if (realtime.sendWebSocketMessage(botId, messageFrame(delivery, workdirId))) return completion
    throw notConnected()
  }

  function messageFrame({ message, invocationId, target }: Delivery, workdirId: string): MessageFrame {
    const { prompt, attachments = [], requestedSkills, composerScope, options } = message
    return {
      type: 'message',
      invocation_id: invocationId,
      composer_scope: composerScope,
      text: prompt,
      session_id: target.sessionId ?? undefined,
      workdir_id: workdirId || undefined,
      attachments: attachments.length > 0 ? attachments : undefined,
      requested_skills:
        requestedSkills.length > 0 ? requestedSkillRequestsForWire(requestedSkills) : undefined,
      ...runChoices(options),
    }
  }

  /** What is known of a send by now. */
  const sendOf = (delivery: Delivery): EndedSend => ({
    ...delivery.message,
    ...delivery,
    botId: delivery.target.botId,
    sessionId:
      delivery.target.sessionId || assistantStreams.createdSessionIdForInvocation(delivery.invocationId),
    hasMadeChat: delivery.isFirst && firstSend.isConfirmed(delivery.invocationId),
  })

  /** The same once the send has ended; nothing else remembers it afterwards. */
  function closedSend(delivery: Delivery): EndedSend {
    const { invocationId } = delivery
    const send = sendOf(delivery)
    firstSend.finish(invocationId)
    assistantStreams.discardAssistantStream(invocationId)
    assistantStreams.forgetCreatedSession(invocationId)
    return send
  }

  async function fail(delivery: Delivery, failure: Error) {
    const reason = describeFailure(failure, deps.sendFailedMessage())
    const send = closedSend(delivery)
    const { botId, sessionId, assistantTurn, userTurn, options } = send

    // The message was to begin a chat, and there is none yet.
    if (delivery.isFirst && !send.hasMadeChat) {
      takeOffScreen(deps, send)
      const isOutcomeUnknown = failure instanceof StreamFailureError && failure.outcomeUnknown
      if (!isOutcomeUnknown)
        void deps.actions.cleanupFailedDeferredSession(botId, sessionId, send.composerScope)
      return giveBackInput(deps, { ...send, sessionId: '' }, reason)
    }
    const isStop = isAbortError(failure)
    const stage =
      failure instanceof StreamFailureError ? failure.stage : failureStage(assistantTurn, false, false)
    const keepsTurn = !isStop && stage === 'stream'
    routing.finalizeStreamFailure(assistantTurn, failure, keepsTurn)
    if (isStop) return stopped(send, failure)
    if (stage === 'stream') {
      dropCopy(deps, send)
      return { ok: false, stage, ...reason }
    }
    if (userTurn?.__optimistic) routing.removeTurnFromSession(userTurn)
    options.onTurnAppendAborted?.()
    return giveBackInput(deps, send, reason)
  }

  async function stopped(send: EndedSend, failure: Error) {
    const outcome = failure instanceof StopError ? failure.outcome : 'ended'
    if (outcome === 'unsent') return undoStoppedSend(deps, send)
    if (outcome === 'open') void followStopped(send)
    const undone = outcome === 'ended' ? await settle(send) : undefined
    if (!undone && send.sessionId === deps.selection.sessionId.value) deps.unread.markRead(send.sessionId)
    return undone ?? ({ ok: false, stage: 'stream', error: '' } as const)
  }

  /** Waits until the run of a stopped message ends, which shows what becomes of the text. */
  async function followStopped(send: EndedSend) {
    const { assistantTurn, invocationId } = send
    let outcome: StopError['outcome'] = 'open'
    while (outcome === 'open') {
      const ended = assistantStreams.trackAssistantStream({ ...send, viewId: send.target.viewId })
      const { turnId, runtimeRunId } = assistantTurn
      if (turnId && runtimeRunId) assistantStreams.bindRunId(invocationId, runtimeRunId, turnId)
      outcome = await ended.then(
        () => 'ended',
        (failure: unknown) => (failure instanceof StopError ? failure.outcome : 'ended'),
      )
    }
    if (outcome !== 'dropped' && send.isSameUser()) await settle(send)
  }

  /** Finds out whether the server has kept the message. Asks again later if the server doesn't answer. */
  async function settle(send: EndedSend): Promise<SendMessageResult | undefined> {
    const settling = settleStoppedSend(deps, send)
    try {
      return await (send.isBack ? assistantStreams.whileStopping(send, settling) : settling)
    } catch {
      void keepTrying(() => settleStoppedSend(deps, send), send.isSameUser)
      return undefined
    }
  }

  return async (text, attachments, options = {}) => {
    const message = readMessage(deps, text, attachments, options)
    if (isEmptyMessage(message)) return { ok: false, stage: 'startup' }
    const { target, composerScope } = message
    const { botId, sessionId } = target
    const id = deps.createInvocationId()
    const writtenAt = Date.now()
    const isSameUser = deps.userScopeGeneration.begin()
    // The composer lets go of the text when this function returns its promise.
    if (options.restoreDraftOnFailure !== false) {
      const place = { botId, sessionId: sessionId ?? '', composerScope }
      unsentInputs.keep({ id, ...place, ...restorableInput(message) })
    }
    const handled = isWebSlashInput(message.prompt) ? await runSlashCommand(deps, message) : undefined
    const refused = handled ?? refuseMessage(deps, message)
    if (refused) {
      const { ok, error = '', requestId, traceId } = refused
      if (ok) unsentInputs.release(id)
      else unsentInputs.giveBack(id, { error, requestId, traceId })
      return refused
    }
    options.onBeforeMessageSend?.()
    return deliver({
      message,
      invocationId: id,
      writtenAt,
      isFirst: !sessionId,
      assistantTurn: views.transcriptForTarget(target).createOptimisticAssistantTurn(id),
      target,
      isBack: false,
      isSameUser,
    })
  }
}
