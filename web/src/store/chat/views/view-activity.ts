import { computed, type ComputedRef, type Ref } from 'vue'
import type { AssistantStreamRegistry } from '../send/assistant-streams'
import type { FirstSendTracker } from '../send/first-send'
import { isRuntimeRunStreaming } from '../runtime/run-status'
import { runOwnsTurn } from '../runtime/runtime-projection'
import type { ChatSelection, ChatViewTarget, ChatViewTargetInput, RunView } from '../types'
import type { ChatViewRegistry } from './view-registry'

export interface ViewActivityDeps extends Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>> {
  chatViews: ChatViewRegistry
  assistantStreams: AssistantStreamRegistry
  firstSend: FirstSendTracker
  /** Raised at each change of a run, since runs are not reactive. */
  projectionVersion: Readonly<Ref<number>>
  currentRun: (sessionId: string) => RunView | null | undefined
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
}

/** Tells which chats are busy. Only the runs of the selected bot count. */
export interface ViewActivity {
  /** The turn belongs to the session's run, which still writes it or left an error in it. */
  isTurnRuntimeOwned: (sessionId: string, turnId: string) => boolean
  isSessionStreaming: (botId: string, sessionId: string) => boolean
  /** A message was sent from this window, and its run has not ended. */
  hasPendingSend: (botId: string, sessionId: string) => boolean
  readonly streaming: ComputedRef<boolean>
  /** Stays the same array while its content is the same. */
  readonly streamingSessionIds: ComputedRef<readonly string[]>
  isChatViewStreaming: (target?: ChatViewTargetInput, composerScope?: string) => boolean
  isChatViewStopping: (target?: ChatViewTargetInput) => boolean
  /** A message, a retry or an edit of this chat has no answer from the server yet. */
  isChatViewUnacknowledged: (target?: ChatViewTargetInput) => boolean
  canRefreshIdleSession: (botId: string, sessionId: string) => boolean
}

const isFailed = ({ status, error_code, messages }: RunView) =>
  (status === 'errored' || status === 'lost') &&
  (!!error_code || messages.some(({ type }) => type === 'error'))

export function createViewActivity(deps: ViewActivityDeps): ViewActivity {
  const { currentBotId, chatViews, assistantStreams, firstSend, projectionVersion, normalizeTarget } = deps
  const selectedBotId = () => currentBotId.value ?? ''

  const isStreamingNow = (sessionId: string) => isRuntimeRunStreaming(deps.currentRun(sessionId))
  const runActivity = new Map<string, ComputedRef<boolean>>()

  /** Changes only when a run starts or ends, although the run itself changes with every word of a reply. */
  function isRunStreaming(sessionId: string) {
    let followed = runActivity.get(sessionId)
    if (!followed) {
      followed = computed(() => {
        void projectionVersion.value
        return isStreamingNow(sessionId)
      })
      runActivity.set(sessionId, followed)
    }
    void followed.value
    return isStreamingNow(sessionId)
  }

  function isSessionStreaming(botId: string, sessionId: string) {
    return !!botId && !!sessionId && botId === selectedBotId() && isRunStreaming(sessionId)
  }

  const hasPendingSend = (botId: string, sessionId: string) =>
    assistantStreams.assistantStreamsForSession(botId, sessionId).length > 0

  function streamingViews() {
    const bot = selectedBotId()
    return chatViews
      .entries()
      .flatMap(({ botId, sessionId }) => (botId === bot && sessionId ? sessionId : []))
      .filter(isRunStreaming)
  }

  return {
    isTurnRuntimeOwned(sessionId, turnId) {
      const run = deps.currentRun(sessionId)
      if (!run || run.configuration_only || !runOwnsTurn(run, turnId)) return false
      return isRuntimeRunStreaming(run) || isFailed(run)
    },

    isSessionStreaming,
    hasPendingSend,

    streaming: computed(() => {
      const session = deps.sessionId.value
      if (session) return isSessionStreaming(selectedBotId(), session)
      return assistantStreams.isUnboundComposerStreaming(selectedBotId())
    }),

    streamingSessionIds: computed<readonly string[]>((before) => {
      const ids = streamingViews().sort()
      const isSame = ids.length === before?.length && ids.every((id, index) => id === before[index])
      return isSame ? before : ids
    }),

    isChatViewStreaming(target, composerScope) {
      const { botId, sessionId, viewId } = normalizeTarget(target)
      if (firstSend.entryFor({ botId, sessionId, viewId })) return true
      if (sessionId) {
        // A chat is busy from the moment of sending, so that the message can be stopped.
        const sends = assistantStreams.assistantStreamsForSession(botId, sessionId)
        return (
          isSessionStreaming(botId, sessionId) || sends.some(({ runId, isAnswered }) => runId || !isAnswered)
        )
      }
      const scope = composerScope || `${botId}:${viewId}`
      return assistantStreams.isUnboundComposerStreaming(botId, scope)
    },

    isChatViewStopping(target) {
      const { botId, sessionId } = normalizeTarget(target)
      return !!sessionId && assistantStreams.isSessionStopping(botId, sessionId)
    },

    isChatViewUnacknowledged(target) {
      const { botId, sessionId, viewId } = normalizeTarget(target)
      if (!sessionId) return firstSend.entryFor({ botId, viewId })?.confirmed === false
      const sends = assistantStreams.assistantStreamsForSession(botId, sessionId)
      return sends.some(({ runId, isAnswered }) => !runId && !isAnswered)
    },

    canRefreshIdleSession(botId, sessionId) {
      if (isSessionStreaming(botId, sessionId) || hasPendingSend(botId, sessionId)) return false
      if (firstSend.isSessionTentative(sessionId) || deps.currentRun(sessionId)?.configuration_only)
        return false
      const view = chatViews.getSession(botId, sessionId)
      if (!view || view.transcript.messages.some(({ streaming }) => streaming)) return false
      // While another chat of the bot is on screen, a hidden one can wait until it is shown.
      return view.visiblePanelIds.size > 0 || !hasVisibleView(view.botId)
    },
  }

  function hasVisibleView(botId: string) {
    return chatViews.entries().some((view) => view.botId === botId && view.visiblePanelIds.size > 0)
  }
}
