/**
 * Who answers a new chat: the agent that was chosen for it, or else the bot's default one. The choice lies on the chat's
 * view, and the default is known once for each bot; neither is ever copied.
 */
import { shallowReactive } from 'vue'
import type { fetchACPAgentOptions } from '@/composables/api/useChat.chat-api'
import {
  draftRuntimeStatus,
  externalAgentIdentity,
  normalizedExternalAgentInput,
  requireACPChoice,
} from './external-agent-input'
import type {
  ACPRuntimeStatus,
  AgentChoice,
  ChatViewTarget,
  ChatViewTargetInput,
  ExternalAgentInput,
  PendingExternalAgentState,
} from './types'
import type { ChatViews } from './views/views'

export interface DraftAgentsDeps {
  views: Pick<ChatViews, 'normalizeTarget' | 'chatView' | 'chatViews'>
  /** The bot's working folder; empty unless it lies in the bot's own workspace. */
  draftFolderPathFor: (botId: string) => string
  fetchOptions: typeof fetchACPAgentOptions
}

/** Resolves to undefined when another agent answers by now, so that there is nothing to apply. */
export type RuntimeAnswer = Promise<ACPRuntimeStatus | undefined>

/** What an ACP agent lets a new chat choose from. It only counts for the agent and folder that it was read for. */
export interface AgentOffer {
  readFor: string
  options?: ACPRuntimeStatus
  reading?: RuntimeAnswer
}

export type DraftAgents = ReturnType<typeof createDraftAgents>

type Choices = readonly { id: string }[] | undefined
type ListOf = (options: ACPRuntimeStatus) => Choices

const isAmong = (options: Choices, id: string | undefined) => !!options?.some((option) => option.id === id)

export function createDraftAgents({ views, draftFolderPathFor, fetchOptions }: DraftAgentsDeps) {
  const defaults = shallowReactive(new Map<string, ExternalAgentInput>())

  const draftOf = (target?: ChatViewTargetInput): ChatViewTarget => ({
    ...views.normalizeTarget(target),
    sessionId: null,
  })
  /** For reading: `chatView` would bring back the view of a closed tab. */
  const existingView = ({ botId, viewId }: ChatViewTarget) => views.chatViews.getDraft(botId, viewId)

  function agentOf(draft: ChatViewTarget): ExternalAgentInput | undefined {
    const chosen = existingView(draft)?.chosenAgent.value
    return (chosen === undefined ? defaults.get(draft.botId) : chosen) ?? undefined
  }

  /** The agent in the folder in which it would work now. */
  function placedAgentOf(draft: ChatViewTarget) {
    const agent = agentOf(draft)
    const projectPath = draftFolderPathFor(draft.botId) || agent?.projectPath
    return agent && normalizedExternalAgentInput({ ...agent, projectPath })
  }

  function offerFor(draft: ChatViewTarget): AgentOffer | undefined {
    const agent = placedAgentOf(draft)
    const offer = existingView(draft)?.agentOffer.value
    return agent && offer?.readFor === externalAgentIdentity(agent) ? offer : undefined
  }

  function stateFor(target?: ChatViewTargetInput): PendingExternalAgentState | undefined {
    const draft = views.normalizeTarget(target)
    const input = draft.sessionId ? undefined : agentOf(draft)
    if (!input) return undefined
    const offer = offerFor(draft)
    return {
      input,
      metadata: { project_path: placedAgentOf(draft)?.projectPath },
      runtimeStatus: draftRuntimeStatus(offer?.options ?? null, input),
      ensuring: offer?.reading !== undefined,
    }
  }

  const statusOf = (draft: ChatViewTarget) => stateFor(draft)?.runtimeStatus ?? undefined

  function change(draft: ChatViewTarget, choices: Partial<ExternalAgentInput>) {
    const agent = agentOf(draft)
    if (agent) views.chatView(draft).chosenAgent.value = { ...agent, ...choices }
  }

  /** Resolves to undefined when another agent answers by then, which makes a failure pass, too. */
  async function readOffer(draft: ChatViewTarget, modelId?: string): Promise<AgentOffer | undefined> {
    const view = existingView(draft)
    const agent = placedAgentOf(draft)
    if (!agent) return undefined
    const readFor = externalAgentIdentity(agent)
    function isCurrent() {
      const present = placedAgentOf(draft)
      return existingView(draft) === view && !!present && externalAgentIdentity(present) === readFor
    }
    const { agentId, botAgentId, projectPath } = agent
    try {
      const options = await fetchOptions(draft.botId, { agentId, botAgentId, projectPath, modelId })
      return isCurrent() ? { readFor, options: { ...options, project_path: projectPath } } : undefined
    } catch (failure) {
      if (isCurrent()) throw failure
      return undefined
    }
  }

  async function ensurePendingACPRuntime(target?: ChatViewTargetInput): RuntimeAnswer {
    const draft = draftOf(target)
    const agent = placedAgentOf(draft)
    if (agent?.runtime !== 'acp') return undefined
    const known = offerFor(draft)
    if (known) return known.reading ?? statusOf(draft)

    const { acpModelId } = agent
    const { agentOffer } = views.chatView(draft)
    async function load(): RuntimeAnswer {
      try {
        // The efforts depend on the model. One that was chosen for another folder may not be offered here.
        const offer = await readOffer(draft, acpModelId).catch((failure: unknown) => {
          if (!acpModelId) throw failure
          return readOffer(draft)
        })
        if (!offer) return undefined
        agentOffer.value = offer
        return statusOf(draft)
      } finally {
        if (agentOffer.value === begun) agentOffer.value = undefined
      }
    }
    const begun: AgentOffer = { readFor: externalAgentIdentity(agent), reading: load() }
    agentOffer.value = begun
    return begun.reading
  }

  async function isOffered(draft: ChatViewTarget, id: string, listOf: ListOf) {
    const options = await ensurePendingACPRuntime(draft)
    if (options && !isAmong(listOf(options), id)) throw new Error('ACP option is not offered by the agent')
    return options !== undefined
  }

  async function setPendingACPModel(modelId: string, target?: ChatViewTargetInput): RuntimeAnswer {
    const draft = draftOf(target)
    const acpModelId = requireACPChoice('model', modelId)
    if (!(await isOffered(draft, acpModelId, ({ models }) => models?.available_models))) return undefined
    // Read the options again: the efforts depend on the model.
    const offer = await readOffer(draft, acpModelId)
    if (!offer) return undefined
    views.chatView(draft).agentOffer.value = offer
    const effort = agentOf(draft)?.acpReasoningEffort
    const isKept = isAmong(offer.options?.reasoning?.available_efforts, effort)
    change(draft, { acpModelId, acpReasoningEffort: isKept ? effort : undefined })
    return statusOf(draft)
  }

  const choosing =
    (what: 'reasoning effort' | 'mode', field: 'acpReasoningEffort' | 'permissionMode', listOf: ListOf) =>
    async (value: string, target?: ChatViewTargetInput): RuntimeAnswer => {
      const draft = draftOf(target)
      const id = requireACPChoice(what, value)
      if (!(await isOffered(draft, id, listOf))) return undefined
      change(draft, { [field]: id })
      return statusOf(draft)
    }

  return {
    chosenAgentFor(target?: ChatViewTargetInput): AgentChoice {
      const draft = views.normalizeTarget(target)
      return draft.sessionId ? undefined : existingView(draft)?.chosenAgent.value
    },
    chooseAgent(agent: ExternalAgentInput | null, target?: ChatViewTargetInput) {
      views.chatView(draftOf(target)).chosenAgent.value = agent && normalizedExternalAgentInput(agent)
    },
    defaultAgentOf: (botId: string) => defaults.get(botId),
    /** `null`: the bot itself answers its new chats. */
    setDefaultAgent(botId: string, agent: ExternalAgentInput | null) {
      if (agent) defaults.set(botId, normalizedExternalAgentInput(agent))
      else defaults.delete(botId)
    },
    /** The agent that is to answer a new chat; undefined if that is the bot itself. */
    pendingExternalAgentStateFor: stateFor,
    ensurePendingACPRuntime,
    setPendingACPModel,
    setPendingACPReasoning: choosing(
      'reasoning effort',
      'acpReasoningEffort',
      ({ reasoning }) => reasoning?.available_efforts,
    ),
    setPendingACPMode: choosing('mode', 'permissionMode', ({ modes }) => modes?.available_modes),
    /** The caller has checked that the runtime offers the mode. */
    setPendingRuntimeMode(
      modeId: string,
      target?: ChatViewTargetInput,
      kind: 'permission' | 'plan' = 'permission',
    ) {
      const draft = views.normalizeTarget(target)
      if (draft.sessionId) return
      change(draft, kind === 'plan' ? { planMode: modeId === 'plan' } : { permissionMode: modeId })
    },
    reset: () => defaults.clear(),
  }
}
