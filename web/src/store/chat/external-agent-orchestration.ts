/**
 * The agents of all drafts. The staging holds one stage, that of the "live" draft; the others wait here, and are
 * swapped in when the focus moves or an operation names their draft.
 */
import { shallowReactive, shallowRef } from 'vue'
import {
  draftRuntimeStatus,
  externalAgentDraftMetadata,
  sameExternalAgentSessionInput,
} from './external-agent-input'
import type {
  EmptyComposerOptions,
  DraftExternalAgentStage,
  ExternalAgentStaging,
  RuntimeAnswer,
} from './external-agent-staging'
import type {
  ChatViewTarget,
  ChatViewTargetInput,
  ExternalAgentInput,
  PendingExternalAgentState,
} from './types'
import type { ChatView } from './views/chat-view'

export interface ExternalAgentOrchestrationDeps {
  staging: ExternalAgentStaging
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  invalidateDraftCommand: (target: ChatViewTarget) => void
  resetWorkspaceTargetSelection: (target: ChatViewTarget) => void
}

export type ExternalAgentOrchestration = ReturnType<typeof createExternalAgentOrchestration>

export const draftStageKey = (botId: string, viewId: string) => `${botId.trim()}\0${viewId.trim()}`

const keyOf = ({ botId, viewId }: ChatViewTarget) => draftStageKey(botId, viewId)

export function createExternalAgentOrchestration(deps: ExternalAgentOrchestrationDeps) {
  const { staging, normalizeTarget } = deps
  const saved = shallowReactive(new Map<string, DraftExternalAgentStage>())
  const liveDraft = shallowRef<ChatViewTarget | null>(null)

  const draftOf = (target?: ChatViewTargetInput): ChatViewTarget => ({
    ...normalizeTarget(target),
    sessionId: null,
  })
  const isLive = (draft: ChatViewTarget) => !!liveDraft.value && keyOf(liveDraft.value) === keyOf(draft)

  function remember(target: ChatViewTargetInput, { botId, input, options }: DraftExternalAgentStage) {
    const draft = draftOf(target)
    saved.set(keyOf(draft), { botId: botId.trim() || draft.botId, input: { ...input }, options })
  }

  function saveLive() {
    const draft = liveDraft.value
    const stage = draft && staging.detachPendingExternalAgentSession()
    if (stage) remember(draft, stage)
    liveDraft.value = null
  }

  function activate(target: ChatViewTargetInput) {
    const draft = normalizeTarget(target)
    if (draft.sessionId) return
    const stage = saved.get(keyOf(draft))
    // Selecting a session empties the staging while its draft stays live: the saved stage then has to come back.
    if (isLive(draft) && (staging.pendingExternalAgentSessionInput.value || !stage)) return
    saveLive()
    liveDraft.value = draft
    if (stage) staging.restorePendingExternalAgentSession(stage.input, stage.botId, stage.options)
    else staging.clearPendingExternalAgentSession()
  }

  function forget(target: ChatViewTargetInput) {
    const draft = draftOf(target)
    if (isLive(draft)) {
      staging.clearPendingExternalAgentSession()
      liveDraft.value = null
    }
    saved.delete(keyOf(draft))
  }

  /** Remembers the live draft's choice, in case the staging is emptied from outside. */
  function sync() {
    const draft = liveDraft.value
    const input = staging.pendingExternalAgentSessionInput.value
    if (draft && input) remember(draft, { botId: draft.botId, input, options: null })
  }

  /** Makes the draft live because the user acts on it, and cancels a "/new" that still waits for it. */
  function takeOver(target?: ChatViewTargetInput): ChatViewTarget {
    const draft = draftOf(target)
    deps.invalidateDraftCommand(draft)
    activate(draft)
    return draft
  }

  const choosing =
    (choose: (value: string) => RuntimeAnswer) =>
    (value: string, target?: ChatViewTargetInput): RuntimeAnswer => {
      takeOver(target)
      return choose(value).finally(sync)
    }

  function stateFor(target?: ChatViewTargetInput): PendingExternalAgentState | undefined {
    const draft = normalizeTarget(target)
    if (draft.sessionId) return undefined
    const stage = saved.get(keyOf(draft))
    const isStaged = isLive(draft)
    const input = (isStaged && staging.pendingExternalAgentSessionInput.value) || stage?.input
    if (!input) return undefined
    return {
      input: { ...input },
      metadata: externalAgentDraftMetadata(staging.effectiveDraftInput(draft.botId, input)),
      runtimeStatus: isStaged
        ? staging.pendingACPRuntimeStatus.value
        : draftRuntimeStatus(stage?.options ?? null, input),
      ensuring: isStaged && staging.pendingACPRuntimeEnsuring.value,
    }
  }

  return {
    targetDraftForExternalAgent: draftOf,
    rememberDraftExternalAgentStage: remember,
    saveLiveDraftExternalAgentStage: saveLive,
    activateDraftExternalAgentStage: activate,
    forgetDraftExternalAgentStage: forget,
    pendingExternalAgentStateFor: stateFor,

    stageExternalAgentSession(
      input: ExternalAgentInput,
      options?: { explicitSelection?: boolean },
      target?: ChatViewTargetInput,
    ) {
      takeOver(target)
      staging.stageExternalAgentSession(input, options)
      sync()
    },
    stageDefaultExternalAgentSession(input: ExternalAgentInput, target?: ChatViewTargetInput) {
      const before = stateFor(takeOver(target))?.input
      const keptModes = before &&
        sameExternalAgentSessionInput(before, input) && {
          permissionMode: before.permissionMode,
          planMode: before.planMode,
        }
      staging.stageDefaultExternalAgentSession({ ...input, ...keptModes })
      // The modes belong to this draft: the bot's next draft must not inherit them through the cached default.
      staging.cacheDefaultExternalAgentSession(input)
      sync()
    },
    stageNewExternalAgentSession(input: ExternalAgentInput, target?: ChatViewTargetInput) {
      takeOver(target)
      staging.stageNewExternalAgentSession(input)
      sync()
    },
    resetToEmptyComposer(options: EmptyComposerOptions = {}, target?: ChatViewTargetInput) {
      const draft = takeOver(target)
      staging.resetToEmptyComposer(options)
      if (options.clearPendingExternalAgent === false) return
      // Only a cleared draft forgets its agent and computer. Otherwise the user finds them again in the new chat.
      forget(draft)
      deps.resetWorkspaceTargetSelection(draft)
    },

    ensurePendingACPRuntime(target?: ChatViewTargetInput): RuntimeAnswer {
      activate(draftOf(target))
      return staging.ensurePendingACPRuntime().finally(sync)
    },
    setPendingACPModel: choosing(staging.setPendingACPModel),
    setPendingACPReasoning: choosing(staging.setPendingACPReasoning),
    setPendingACPMode: choosing(staging.setPendingACPMode),
    /** The caller has checked that the runtime offers the mode. */
    setPendingRuntimeMode(
      modeId: string,
      target?: ChatViewTargetInput,
      kind: 'permission' | 'plan' = 'permission',
    ) {
      const state = stateFor(target)
      if (!state) return
      const draft = draftOf(target)
      deps.invalidateDraftCommand(draft)
      const choice = kind === 'plan' ? { planMode: modeId === 'plan' } : { permissionMode: modeId }
      if (isLive(draft)) staging.updatePendingInput(choice)
      const options = saved.get(keyOf(draft))?.options ?? null
      remember(draft, { botId: draft.botId, input: { ...state.input, ...choice }, options })
    },

    pendingExternalAgentMatchesInput(input: ExternalAgentInput, target?: ChatViewTargetInput): boolean {
      if (!target) return staging.pendingExternalAgentMatchesInput(input)
      const state = stateFor(target)
      return !!state && sameExternalAgentSessionInput(state.input, input)
    },
    discardEvictedDraft({ botId, viewId }: Pick<ChatView, 'botId' | 'viewId'>) {
      const draft = draftOf({ botId, viewId })
      deps.invalidateDraftCommand(draft)
      forget(draft)
    },
    reset() {
      saved.clear()
      liveDraft.value = null
    },
  }
}
