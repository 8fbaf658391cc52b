/** Turns a draft into a session once the server has acknowledged its first message. */
import { uploadAllowanceMs } from '@/composables/api/line-watch'
import { provisionalSessionTitle } from '../../chat-list.utils'
import type { RuntimeIntegrationDeps } from '../runtime/integration-types'
import type { RuntimeAbortController } from '../runtime/runtime-abort'
import { unansweredFailure } from './send-failures'
import type { SessionSummary } from '../types'

/**
 * The upload allowance comes on top of this: with an allowance of 5,000 ms, the timer would fire
 * after 35,000 ms.
 */
const FIRST_SEND_CONFIRM_TIMEOUT_MS = 30_000

export interface FirstSendConfirmation {
  /** Makes the draft a session once the server both accepted the run and made the session. */
  openConfirmedChat: (invocationId: string, sourceBotId: string) => void
  /**
   * Only first messages of this bot that still await confirmation are touched: one that has a
   * session is marked as resent, one without is given up.
   */
  handleWebSocketClosed: (botId: string) => void
  /**
   * The returned function cancels the timer. The sender calls it once the send has settled,
   * whether it succeeded or failed.
   */
  watchFirstSendConfirmation: (invocationId: string, uploadBytes: number) => () => void
}

export function createFirstSendConfirmation(
  deps: RuntimeIntegrationDeps,
  aborts: Pick<RuntimeAbortController, 'abortRun'>,
): FirstSendConfirmation {
  const { assistantStreams, firstSend, realtime, currentBotId, focusedViewId } = deps

  /** Ends a first message without sending it again: a repeat could create a second session. */
  function giveUp(botId: string, invocationId: string) {
    // A request that can't be withdrawn any more counts as transmitted. The answer is taken before
    // the request is forgotten, because the failure below depends on it.
    const wasTransmitted = !realtime.withdrawWebSocketRequest(botId, invocationId)
    realtime.forgetWebSocketRequest(botId, invocationId)
    assistantStreams.rejectAssistantStream(invocationId, unansweredFailure(deps, wasTransmitted))
  }

  function openConfirmedChat(invocationId: string, sourceBotId: string) {
    const entry = firstSend.entryForInvocation(invocationId)
    // Acceptance and session id may arrive in either order, so a call that finds just one of them
    // does nothing. Once confirmed, further calls stop here, and the draft is promoted only once.
    if (!entry?.accepted || !entry.sessionId || entry.confirmed) return
    const stream = assistantStreams.getAssistantStream(invocationId)
    const botId = stream?.botId || sourceBotId || currentBotId.value
    // The bot is checked first, so that a missing one leaves the entry unconfirmed. Confirming
    // also shows the message, which happens while its view is still the draft.
    if (!botId || !firstSend.confirm(invocationId)) return
    const viewId = stream?.viewId || focusedViewId.value
    const draft = { botId, sessionId: null, viewId }
    // Asked before the promotion, while a target without a session still describes this view.
    const isInFront = deps.isFocusedTarget(draft)
    const view = deps.promoteDraftView(draft, entry.sessionId)

    // The draft is promoted even if the user has switched bots; the runtime and list updates below
    // are for the current bot only.
    if (currentBotId.value !== botId) return
    realtime.startSessionRuntime(botId, entry.sessionId)
    // A summary that the list already has is not overwritten with the provisional one.
    if (!deps.sessionList.knownSessionSummary(entry.sessionId)) {
      const title = provisionalSessionTitle(view.transcript.latestOptimisticUserText())
      deps.sessionList.upsertSession(provisionalSummary(botId, entry.sessionId, entry.workdirId, title))
    }
    deps.recordUserSent(botId, entry.sessionId, viewId, true)
    if (stream && isInFront) deps.rescopeSessionCommandEventToComposer(botId, entry.sessionId)
  }

  return {
    openConfirmedChat,

    handleWebSocketClosed(botId) {
      // The ids are a fresh array, so entries may be removed while the loop runs.
      for (const invocationId of firstSend.awaitingConfirmationIds()) {
        const stream = assistantStreams.getAssistantStream(invocationId)
        // An external agent's session is created without the socket, and its message goes out afterwards.
        if (stream?.botId !== botId || stream.isUnsent) continue
        // With a session, a repeat can't create a second one. The entry goes on awaiting
        // confirmation.
        if (firstSend.entryForInvocation(invocationId)?.sessionId) firstSend.markResent(invocationId)
        else giveUp(botId, invocationId)
      }
    },

    watchFirstSendConfirmation(invocationId, uploadBytes) {
      const timer = setTimeout(
        () => {
          const stream = assistantStreams.getAssistantStream(invocationId)
          // The sender cancels the timer only when the run ends, so a confirmed run that outlasts
          // the wait still gets here and must be left alone.
          if (!stream || !firstSend.isAwaitingConfirmation(invocationId)) return
          aborts.abortRun(invocationId)
          giveUp(stream.botId, invocationId)
        },
        FIRST_SEND_CONFIRM_TIMEOUT_MS + uploadAllowanceMs(uploadBytes),
      )
      return () => clearTimeout(timer)
    },
  }
}

/** The list's entry for a new session until the server's record arrives. */
function provisionalSummary(botId: string, id: string, workdirId: string, title: string): SessionSummary {
  const now = new Date().toISOString()
  return {
    id,
    bot_id: botId,
    type: 'chat',
    session_mode: 'chat',
    runtime_type: 'model',
    title,
    ...(workdirId && { workdir_id: workdirId }),
    created_at: now,
    updated_at: now,
  }
}
