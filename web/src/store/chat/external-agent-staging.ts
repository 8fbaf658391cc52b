/** The agent of the focused draft: what was chosen, and what an ACP agent offers to choose from. */
import { computed, shallowRef } from 'vue'
import type { fetchACPAgentOptions } from '@/composables/api/useChat.chat-api'
import { createGeneration } from '@/utils/generation'
import { trimmedText } from '@/utils/records'
import {
  draftRuntimeStatus,
  externalAgentDraftMetadata,
  externalAgentIdentity,
  normalizedExternalAgentInput,
  requireACPChoice,
  sameExternalAgentSessionInput,
} from './external-agent-input'
import type { SelectionWriter, NewChatChoice } from './selection-writer'
import type { ACPRuntimeStatus, ExternalAgentInput } from './types'

export interface ExternalAgentStagingDeps {
  selection: Pick<SelectionWriter, 'currentBotId' | 'sessionId' | 'settleNewChat'>
  bumpSelectSessionRequest: () => unknown
  /** Shows an empty new chat in the view in front. */
  openNewChat: (choice: NewChatChoice) => void
  /** The bot's working folder; empty unless it lies in the bot's own workspace. */
  draftFolderPathFor: (botId: string) => string
  fetchOptions: typeof fetchACPAgentOptions
}

export interface EmptyComposerOptions extends NewChatChoice {
  /** Defaults to true. */
  clearPendingExternalAgent?: boolean
}

export interface DraftExternalAgentStage {
  botId: string
  input: ExternalAgentInput
  options: ACPRuntimeStatus | null
}

/** The stage as it was when a request began. */
interface ExternalAgentStageSnapshot {
  botId: string
  /** The staged choices, with the working folder as project path. */
  input: ExternalAgentInput
  isCurrent: () => boolean
}

/** Resolves to undefined when the stage changed meanwhile, so that there is nothing to apply. */
export type RuntimeAnswer = Promise<ACPRuntimeStatus | undefined>

export type ExternalAgentStaging = ReturnType<typeof createExternalAgentStaging>

const offers = (options: { id: string }[] | undefined, id: string | undefined) =>
  !!options?.some((option) => option.id === id)

export function createExternalAgentStaging(deps: ExternalAgentStagingDeps) {
  const { currentBotId, sessionId, settleNewChat } = deps.selection
  const stage = shallowRef<DraftExternalAgentStage | null>(null)
  const reading = shallowRef<{ snapshot: ExternalAgentStageSnapshot; answer: RuntimeAnswer } | null>(null)
  const generation = createGeneration()
  /** The default agent of each bot; null when the bot has none that can be used. */
  const defaults = new Map<string, ExternalAgentInput | null>()

  function effectiveDraftInput(botId: string, input: ExternalAgentInput): ExternalAgentInput {
    return { ...input, projectPath: deps.draftFolderPathFor(botId) || input.projectPath }
  }

  const stagedInput = computed(() => stage.value?.input ?? null)
  const effectiveInput = computed(
    () => stage.value && effectiveDraftInput(stage.value.botId, stage.value.input),
  )
  const metadata = computed(() => effectiveInput.value && externalAgentDraftMetadata(effectiveInput.value))
  /** Options that were read for another folder don't count. */
  const currentOptions = computed(() => {
    const options = stage.value?.options
    return options && options.project_path === metadata.value?.project_path ? options : null
  })
  const status = computed(() => draftRuntimeStatus(currentOptions.value, stagedInput.value))

  function takeSnapshot(): ExternalAgentStageSnapshot | undefined {
    if (!stage.value || !effectiveInput.value) return undefined
    const { botId } = stage.value
    const input = effectiveInput.value
    const isSameGeneration = generation.begin()
    const isCurrent = () =>
      isSameGeneration() &&
      stage.value?.botId === botId &&
      !!effectiveInput.value &&
      externalAgentIdentity(effectiveInput.value) === externalAgentIdentity(input)
    return { botId, input, isCurrent }
  }

  /** Changes choices within the stage; requests that are under way stay current. */
  function updatePendingInput(choices: Partial<ExternalAgentInput>, options = stage.value?.options ?? null) {
    if (stage.value) stage.value = { ...stage.value, input: { ...stage.value.input, ...choices }, options }
  }

  function clear() {
    generation.advance()
    reading.value = null
    stage.value = null
  }

  function stageExternalAgentSession(
    given: ExternalAgentInput,
    options: { explicitSelection?: boolean } = {},
  ) {
    const botId = trimmedText(currentBotId.value)
    const input = normalizedExternalAgentInput(given)
    const before = stage.value
    if (before?.botId === botId && sameExternalAgentSessionInput(before.input, input)) {
      const acpModelId = input.acpModelId ?? before.input.acpModelId
      const acpReasoningEffort = input.acpReasoningEffort ?? before.input.acpReasoningEffort
      stage.value = { ...before, input: { ...input, acpModelId, acpReasoningEffort } }
    } else {
      generation.advance()
      reading.value = null
      stage.value = { botId, input, options: null }
    }
    settleNewChat(options.explicitSelection !== false)
  }

  function rememberDefaultExternalAgentInput(botId: string, input: ExternalAgentInput | null) {
    if (botId) defaults.set(botId, input && normalizedExternalAgentInput(input))
  }

  const cacheDefaultExternalAgentSession = (input: ExternalAgentInput | null) =>
    rememberDefaultExternalAgentInput(trimmedText(currentBotId.value), input)

  async function readOptions({ botId, input, isCurrent }: ExternalAgentStageSnapshot, modelId?: string) {
    const { agentId, botAgentId, projectPath } = normalizedExternalAgentInput(input)
    try {
      const options = await deps.fetchOptions(botId, { agentId, botAgentId, projectPath, modelId })
      return { ...options, project_path: projectPath }
    } catch (failure) {
      if (isCurrent()) throw failure
      return undefined
    }
  }

  async function loadOptions(snapshot: ExternalAgentStageSnapshot): RuntimeAnswer {
    try {
      const options = await readOptions(snapshot)
      if (!options || !snapshot.isCurrent()) return undefined
      updatePendingInput({}, options)
      return status.value ?? undefined
    } finally {
      if (reading.value?.snapshot === snapshot) reading.value = null
    }
  }

  async function ensurePendingACPRuntime(): RuntimeAnswer {
    const snapshot = takeSnapshot()
    if (snapshot?.input.runtime !== 'acp') return undefined
    if (status.value) return status.value
    if (!reading.value?.snapshot.isCurrent()) reading.value = { snapshot, answer: loadOptions(snapshot) }
    return reading.value.answer
  }

  /** Checks that the agent offers the choice, and resolves to the stage that the choice is for. */
  async function checkOffered(
    id: string,
    listOf: (options: ACPRuntimeStatus) => { id: string }[] | undefined,
  ) {
    const snapshot = takeSnapshot()
    const options = await ensurePendingACPRuntime()
    if (!options || !snapshot?.isCurrent()) return undefined
    if (!offers(listOf(options), id)) throw new Error('ACP option is not offered by the agent')
    return snapshot
  }

  async function setPendingACPModel(modelId: string): RuntimeAnswer {
    if (!stage.value) return undefined
    const acpModelId = requireACPChoice('model', modelId)
    const snapshot = await checkOffered(acpModelId, ({ models }) => models?.available_models)
    // Read the options again: the efforts depend on the model.
    const options = snapshot && (await readOptions(snapshot, acpModelId))
    if (!options || !snapshot.isCurrent()) return undefined
    const effort = stagedInput.value?.acpReasoningEffort
    const acpReasoningEffort = offers(options.reasoning?.available_efforts, effort) ? effort : undefined
    updatePendingInput({ acpModelId, acpReasoningEffort }, options)
    return status.value ?? undefined
  }

  async function setPendingACPReasoning(effort: string): RuntimeAnswer {
    if (!stage.value) return undefined
    const acpReasoningEffort = requireACPChoice('reasoning effort', effort)
    const snapshot = await checkOffered(acpReasoningEffort, ({ reasoning }) => reasoning?.available_efforts)
    if (!snapshot?.isCurrent()) return undefined
    updatePendingInput({ acpReasoningEffort })
    return status.value ?? undefined
  }

  async function setPendingACPMode(modeId: string): RuntimeAnswer {
    if (!stage.value) return undefined
    const permissionMode = requireACPChoice('mode', modeId)
    const snapshot = await checkOffered(permissionMode, ({ modes }) => modes?.available_modes)
    if (!snapshot?.isCurrent()) return undefined
    updatePendingInput({ permissionMode })
    return status.value ?? undefined
  }

  return {
    pendingExternalAgentSessionInput: stagedInput,
    pendingExternalAgentSessionMetadata: metadata,
    pendingACPRuntimeStatus: status,
    pendingACPRuntimeEnsuring: computed(() => reading.value !== null),
    effectiveDraftInput,
    updatePendingInput: (choices: Partial<ExternalAgentInput>) => updatePendingInput(choices),
    ensurePendingACPRuntime,
    setPendingACPModel,
    setPendingACPReasoning,
    setPendingACPMode,

    stageExternalAgentSession,
    stageDefaultExternalAgentSession(input: ExternalAgentInput) {
      cacheDefaultExternalAgentSession(input)
      deps.bumpSelectSessionRequest()
      deps.openNewChat({})
      stageExternalAgentSession(input, { explicitSelection: false })
    },
    stageNewExternalAgentSession(input: ExternalAgentInput) {
      deps.bumpSelectSessionRequest()
      clear()
      deps.openNewChat({ explicitSelection: true })
      stageExternalAgentSession(input)
    },
    resetToEmptyComposer({ clearPendingExternalAgent = true, ...choice }: EmptyComposerOptions = {}) {
      deps.bumpSelectSessionRequest()
      if (clearPendingExternalAgent) clear()
      deps.openNewChat(choice)
    },
    pendingExternalAgentMatchesInput: (input: ExternalAgentInput) =>
      !!stage.value && !sessionId.value && sameExternalAgentSessionInput(stage.value.input, input),

    clearPendingExternalAgentSession: clear,
    detachPendingExternalAgentSession(): DraftExternalAgentStage | null {
      const detached = stage.value
      if (detached) clear()
      return detached
    },
    restorePendingExternalAgentSession(
      input: ExternalAgentInput,
      botId: string,
      options: ACPRuntimeStatus | null,
    ) {
      reading.value = null
      stage.value = { botId: botId.trim(), input: { ...input }, options }
    },

    rememberDefaultExternalAgentInput,
    cacheDefaultExternalAgentSession,
    cachedDefaultExternalAgentInput(botId: string) {
      const input = defaults.get(botId)
      return { loaded: input !== undefined, input: input ? { ...input } : null }
    },
    clearDefaultExternalAgentInputs: () => defaults.clear(),
  }
}
