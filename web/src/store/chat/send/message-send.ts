/** Sends a message, and follows it until its run has ended. */
import { promiseTimeout, until } from '@vueuse/core'
import { backoffMs } from '@shared/backoff'
import { resolveApiError } from '@/lib/api-error-text'
import { requestedSkillRequestsForWire } from '../../chat-list.normalize'
import type { AssistantStream } from './assistant-streams'
import { isWebSlashInput } from './commands'
import { keepTrying } from './keep-trying'
import { asRecord, trimmedText } from '@/utils/records'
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
  giveBackInput,
  restorableInput,
  settleStoppedSend,
  type StoppedSend,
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
  readonly order: number
  /** The message begins a new chat. */
  readonly isFirst: boolean
  readonly assistantTurn: ChatAssistantTurn
  target: ChatViewTarget
  userTurn?: ChatUserTurn
  hasAppended: boolean
  /** Settles when the run has ended, or when the send is given up. */
  completion?: Promise<void>
  /** How often the server refused the message because another window's was first. */
  readonly refusals: number
  readonly isSameUser: () => boolean
}

/** The choices that a send, a retry and an edit carry; none of them is sent empty. */
export const runChoices = ({ modelId, reasoningEffort, workspaceTargetId }: RunOptions) => ({
  model_id: trimmedText(modelId) || undefined,
  reasoning_effort: trimmedText(reasoningEffort) || undefined,
  workspace_target_id: trimmedText(workspaceTargetId) || undefined,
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

const SESSION_BUSY = 'session_runtime.session_busy'
const BUSY_RETRY_MS = 300
const BUSY_MAX_RETRY_MS = 5000

const isBusyRefusal = (failure: unknown) =>
  failure instanceof StreamFailureError && asRecord(failure.feedback).code === SESSION_BUSY

/** Whether the message still needs an answer. One that the server answered as a command may never get a run. */
const isUnfinished = ({ runId, isAnswered }: AssistantStream) => !!runId || !isAnswered

export function createMessageSend(deps: ChatSendDeps): ChatSend['sendMessage'] {
  const { views, routing, realtime, assistantStreams, firstSend } = deps
  let written = 0

  async function deliver(delivery: Delivery): Promise<SendMessageResult> {
    let stopWatching = () => {}
    try {
      if (!delivery.target.sessionId) {
        if (!delivery.isFirst) await followFirst(delivery)
        else if (delivery.message.isExternalAgent) await makeAgentSession(delivery)
      }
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
      if (delivery.target.sessionId && isBusyRefusal(thrown)) return deliverLater(delivery)
      const result = await fail(delivery, asError(thrown))
      // Otherwise the end of the run releases a session that isn't shown, but here no run has begun.
      const { botId, sessionId } = delivery.target
      if (sessionId) views.releaseSessionRuntime(botId, sessionId)
      return result
    }
    stopWatching()
    return (await settle(closedSend(delivery))) ?? { ok: true, messageSent: true }
  }

  /**
   * Sends the message again after another window's was first. It gets a new id, since the server remembers refused
   * ones.
   */
  function deliverLater(refused: Delivery): Promise<SendMessageResult> {
    const { target, assistantTurn, userTurn, refusals } = refused
    for (const turn of [assistantTurn, userTurn]) {
      if (turn) routing.removeTurnFromSession(target.botId, target.sessionId ?? '', turn)
    }
    closedSend(refused)
    const invocationId = deps.createInvocationId()
    const result = deliver({
      ...refused,
      invocationId,
      isFirst: false,
      assistantTurn: views.transcriptForTarget(target).createOptimisticAssistantTurn(invocationId),
      userTurn: undefined,
      completion: undefined,
      refusals: refusals + 1,
    })
    deps.startupFailures.release(refused.invocationId)
    return result
  }

  /**
   * Creates an external agent's session before the first message goes out. The message is shown, and can be stopped.
   */
  async function makeAgentSession(delivery: Delivery) {
    const { target, invocationId, message } = delivery
    keepInput(delivery)
    showFirst(delivery, '')
    const stop = new AbortController()
    const completion = track(delivery)
    completion.catch(() => stop.abort())
    const held = assistantStreams.getAssistantStream(invocationId)
    if (held) held.isHeld = true
    const making = deps.agents.sessions.ensureChatViewSession(target, message.prompt, stop.signal)
    const made = await Promise.race([making, completion])
    if (!made?.sessionId) throw new Error(failureMessage('sessionNotSelected'))
    if (held) held.isHeld = false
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
      order: delivery.order,
      onModelPreferenceSettled: message.options.onModelPreferenceSettled,
    })
    return delivery.completion
  }

  /** Holds the next message back until the first one has created the chat. */
  async function followFirst(delivery: Delivery) {
    const { target } = delivery
    const first = firstSend.entryFor(target)
    delivery.assistantTurn.isWaiting = true
    keepInput(delivery)
    show(delivery)
    await until(() => first?.confirmed !== false || firstSend.entryFor(target) !== first).toBe(true, {
      flush: 'sync',
    })
    // Both messages go back to the composer when the first one fails.
    if (!first?.confirmed) throw new StopError('unsent')
    delivery.target = { ...target, sessionId: first.sessionId }
  }

  function keepInput({ message, invocationId: id, target: { botId, sessionId } }: Delivery) {
    const { options, composerScope } = message
    if (options.restoreDraftOnFailure === false) return
    deps.startupFailures.keep({
      id,
      botId,
      sessionId: sessionId ?? '',
      composerScope,
      ...restorableInput(message),
    })
  }

  /** Shows the message, also when its view was reset since. */
  function show(delivery: Delivery) {
    const { message, invocationId, assistantTurn, target } = delivery
    const transcript = views.transcriptForTarget(target)
    if (!delivery.hasAppended) {
      delivery.hasAppended = true
      message.options.onBeforeTurnAppend?.({ ...target })
    }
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
    const { invocationId, isFirst, assistantTurn, target, refusals } = delivery
    const { botId, sessionId, viewId } = target
    const workdirId = sessionId ? '' : deps.sessionWorkdirIdFor(botId).trim()

    keepInput(delivery)
    if (sessionId) {
      realtime.startSessionRuntime(botId, sessionId)
      views.recordUserSent(botId, sessionId, viewId, isFirst)
    }
    if (!isFirst) show(delivery)
    else if (sessionId) {
      firstSend.admit(invocationId, sessionId)
      firstSend.confirm(invocationId)
    } else showFirst(delivery, workdirId)

    if (!realtime.ensureWebSocket(botId)) throw notConnected()
    const isFree = !refusals && isChatFree(target, delivery.order)
    assistantTurn.isWaiting = !isFree
    const completion = track(delivery)
    const frame = messageFrame(delivery, workdirId)
    if (!isFree) {
      void sendInTurn(frame, target, refusals && backoffMs(refusals - 1, BUSY_RETRY_MS, BUSY_MAX_RETRY_MS))
      return completion
    }
    if (realtime.sendWebSocketMessage(botId, frame)) return completion
    throw notConnected()
  }

  /** Whether the chat can take the message: no run is active, and earlier messages of this window are done. */
  function isChatFree({ botId, sessionId }: ChatViewTarget, order: number) {
    if (!sessionId) return true
    const sends = assistantStreams.assistantStreamsForSession(botId, sessionId)
    const earlier = sends.filter((send) => send.order < order)
    return !views.isSessionStreaming(botId, sessionId) && !earlier.some(isUnfinished)
  }

  async function sendInTurn(frame: MessageFrame, target: ChatViewTarget, pauseMs: number) {
    const { botId } = target
    const { invocation_id: id } = frame
    const held = assistantStreams.getAssistantStream(id)
    if (!held) return
    held.isHeld = true
    // This window may not know yet of the run that came first.
    if (pauseMs) await promiseTimeout(pauseMs)
    const isOver = () => assistantStreams.getAssistantStream(id) !== held
    const isLeft = () => trimmedText(deps.selection.currentBotId.value) !== botId
    await until(() => isOver() || isLeft() || isChatFree(target, held.order)).toBe(true, { flush: 'sync' })
    if (isOver()) return
    held.isHeld = held.assistantTurn.isWaiting = false
    // Only the selected bot has a socket.
    if (isLeft() || !realtime.sendWebSocketMessage(botId, frame)) {
      assistantStreams.rejectAssistantStream(id, new StreamFailureError(deps.sendFailedMessage(), 'startup'))
    }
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

  /** What is known of a send once it has ended. */
  function closedSend(delivery: Delivery): StoppedSend {
    const { target, invocationId, isFirst } = delivery
    const send = {
      ...delivery.message,
      ...delivery,
      botId: target.botId,
      sessionId: target.sessionId || assistantStreams.createdSessionIdForInvocation(invocationId),
      revealedFirstSend: isFirst && firstSend.isConfirmed(invocationId),
    }
    firstSend.finish(invocationId)
    assistantStreams.discardAssistantStream(invocationId)
    assistantStreams.forgetCreatedSession(invocationId)
    assistantStreams.takeStopRequest(invocationId)
    return send
  }

  async function fail(delivery: Delivery, failure: Error) {
    const { message, target, isFirst, assistantTurn, hasAppended } = delivery
    const described = describeFailure(failure, deps.sendFailedMessage())
    const isHeld = isFirst && !firstSend.isConfirmed(delivery.invocationId)
    const send = closedSend(delivery)
    const { botId, sessionId, userTurn, composerScope } = send

    if (isHeld) {
      const isOutcomeUnknown = failure instanceof StreamFailureError && failure.outcomeUnknown
      if (sessionId && !isOutcomeUnknown)
        void deps.actions.cleanupFailedDeferredSession(botId, sessionId, composerScope)
      for (const turn of [assistantTurn, userTurn]) {
        if (turn) routing.removeTurnFromSession(botId, sessionId, turn)
      }
      if (hasAppended) message.options.onTurnAppendAborted?.()
      return giveBackInput(deps, send, described, '')
    }
    const isStop = isAbortError(failure)
    // An external agent's first message is on screen before the server has accepted it.
    const stage = isFirst && assistantTurn.runtimeRunId ? 'stream' : stageOf(failure, assistantTurn)
    const keepsTurn = !isStop && stage === 'stream'
    routing.finalizeStreamFailure(assistantTurn, botId, sessionId, failure, keepsTurn)
    if (isStop) return stopped(send, failure)
    if (stage === 'stream') return { ok: false, stage, ...described }
    if (userTurn?.__optimistic) routing.removeTurnFromSession(botId, sessionId, userTurn)
    if (hasAppended) message.options.onTurnAppendAborted?.()
    return giveBackInput(deps, send, described, target.sessionId ?? '')
  }

  const stageOf = (failure: Error, turn: ChatAssistantTurn) =>
    failure instanceof StreamFailureError ? failure.stage : failureStage(turn, false, false)

  async function stopped(send: StoppedSend, failure: Error) {
    const outcome = failure instanceof StopError ? failure.outcome : 'ended'
    if (outcome === 'unsent') return undoStoppedSend(deps, send)
    if (outcome === 'open') void followStopped(send)
    const undone = outcome === 'ended' ? await settle(send) : undefined
    if (!undone && send.sessionId === trimmedText(deps.selection.sessionId.value))
      deps.unread.markRead(send.sessionId)
    return undone ?? ({ ok: false, stage: 'stream', error: '' } as const)
  }

  /** Waits until the run of a stopped message ends, which shows what becomes of the text. */
  async function followStopped(send: StoppedSend) {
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

  /** Gives a message that the server dropped back to its composer. Asks again later if the server doesn't answer. */
  async function settle(send: StoppedSend): Promise<SendMessageResult | undefined> {
    try {
      return await settleStoppedSend(deps, send)
    } catch {
      void keepTrying(() => settleStoppedSend(deps, send), send.isSameUser)
      return undefined
    }
  }

  return async (text, attachments, options = {}) => {
    const message = readMessage(deps, text, attachments, options)
    if (isEmptyMessage(message)) return { ok: false, stage: 'startup' }
    const handled = isWebSlashInput(message.prompt) ? await runSlashCommand(deps, message) : undefined
    const refused = handled ?? refuseMessage(deps, message)
    if (refused) return refused
    options.onBeforeMessageSend?.()
    const { target } = message
    const invocationId = deps.createInvocationId()
    const isSameUser = deps.userScopeGeneration.begin()
    return deliver({
      message,
      invocationId,
      writtenAt: Date.now(),
      order: ++written,
      isFirst: !target.sessionId && !firstSend.entryFor(target),
      assistantTurn: views.transcriptForTarget(target).createOptimisticAssistantTurn(invocationId),
      target,
      hasAppended: false,
      refusals: 0,
      isSameUser,
    })
  }
}
