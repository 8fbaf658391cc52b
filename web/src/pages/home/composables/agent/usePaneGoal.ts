/** The goal that an external agent pursues across turns: setting one from the composer, and the goal bar's buttons. */
import { computed, proxyRefs, ref, shallowReactive, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { useChatStore } from '@/store/chat-list'
import type { SendMessageResult } from '@/store/chat/types'
import type { CaptureSendChoices } from '../composer/send-choices'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'
import type { PaneRuntime } from './usePaneRuntime'

export interface PaneGoalDeps {
  pane: ChatPane
  composer: Composer
  runtime: PaneRuntime
  captureChoices: CaptureSendChoices
  /** The model's side allows no message now: it is changing, missing, or the session is being compacted. */
  isSendBlocked: () => boolean
}

export type GoalAction = 'pause' | 'resume' | 'clear'
export type PaneGoal = ReturnType<typeof usePaneGoal>

/** The scopes in which the next message becomes a goal. They are kept here, since a pane ends with each change of bot. */
const goalDrafts = shallowReactive(new Set<string>())

export function usePaneGoal({ pane, composer, runtime, captureChoices, isSendBlocked }: PaneGoalDeps) {
  const { t } = useI18n()
  const chat = useChatStore()

  const goalCommandAvailable = computed(() =>
    runtime.composerRuntimeCommands.some(({ name, kind }) => name === 'goal' && kind === 'turn'),
  )
  const goalExecutionBlockedReason = computed(() =>
    runtime.runtimeControlSnapshot?.capabilities?.goal && runtime.planModeEnabled
      ? t('errors.runtime_control.goal_requires_default_mode')
      : '',
  )

  /** Also while the agent's commands are being read again, or the goal would go out as a plain message. */
  const goalDraftEnabled = computed(
    () =>
      goalDrafts.has(runtime.runtimeModeScope) &&
      (goalCommandAvailable.value || !runtime.runtimeControlSnapshot),
  )
  const cancelGoalDraft = () => void goalDrafts.delete(runtime.runtimeModeScope)

  function toggleGoalDraft() {
    if (goalExecutionBlockedReason.value) composer.errorMessage = goalExecutionBlockedReason.value
    else if (runtime.runtimeModeDisabled) return
    else if (goalDraftEnabled.value) cancelGoalDraft()
    else goalDrafts.add(runtime.runtimeModeScope)
  }

  /** The running goal request of each scope. */
  const goalRequests = shallowReactive(new Map<string, symbol>())
  const goalControlsDisabled = computed(
    () =>
      pane.readOnly || !pane.sessionId || pane.loadingMessages || goalRequests.has(runtime.runtimeModeScope),
  )
  const goalResumeDisabled = computed(
    () =>
      goalExecutionBlockedReason.value !== '' ||
      runtime.isModeUnavailable(runtime.currentRuntimeModeId) ||
      pane.streaming ||
      pane.creatingSession ||
      isSendBlocked(),
  )

  /** Resuming is a message. Once it is on screen the bar is free again, so that the run can be paused. */
  async function sendResume(onTurnAppend: () => void): Promise<SendMessageResult> {
    const choices = captureChoices('inline-prompt')
    let result: SendMessageResult | undefined
    try {
      result = await chat.sendMessage('/goal resume', undefined, {
        ...choices.options,
        target: pane.target,
        composerScope: composer.scope,
        restoreDraftOnFailure: false,
        onBeforeTurnAppend: onTurnAppend,
      })
      return result
    } finally {
      choices.finish(result)
    }
  }

  async function controlGoal(action: GoalAction) {
    if (goalControlsDisabled.value || !runtime.server.goal) return
    if (action === 'resume' && goalResumeDisabled.value) return
    const scope = runtime.runtimeModeScope
    const isShown = () => scope === runtime.runtimeModeScope
    const request = Symbol(action)
    const release = () => goalRequests.get(scope) === request && goalRequests.delete(scope)
    goalRequests.set(scope, request)
    composer.clearError()
    try {
      if (action !== 'resume') return await runtime.server.controlGoal(action)
      const result = await sendResume(release)
      // A send that the user stopped has an empty error, and is no failure.
      const error = result.ok ? '' : (result.error ?? t('chat.sendFailed'))
      if (error && isShown()) composer.setErrorMessage(result, error)
    } catch (failure) {
      if (isShown()) composer.setError(failure, t('errors.runtime_control.failed'))
    } finally {
      release()
      if (action === 'resume' && isShown()) await runtime.server.refresh()
    }
  }

  const runtimeGoalError = computed(() => {
    const failure = runtime.server.goalError
    return failure ? resolveApiErrorMessage(failure, t('errors.runtime_control.failed')) : ''
  })
  const dismissedError = ref('')
  watch(runtimeGoalError, (text) => {
    if (!text) dismissedError.value = ''
  })

  return proxyRefs({
    goalCommandAvailable,
    goalExecutionBlockedReason,
    goalDraftEnabled,
    toggleGoalDraft,
    cancelGoalDraft,
    /** Returns a function that ends the goal draft, to be called when the sent goal appears on screen. */
    beginGoalSend() {
      const sent = runtime.runtimeModeScope
      return () => void goalDrafts.delete(sent)
    },

    goalControlsDisabled,
    goalResumeDisabled,
    controlGoal,
    visibleRuntimeGoalError: computed(() =>
      runtimeGoalError.value === dismissedError.value ? '' : runtimeGoalError.value,
    ),
    dismissGoalError() {
      dismissedError.value = runtimeGoalError.value
    },
  })
}
