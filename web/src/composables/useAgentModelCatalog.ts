/** The models and efforts of the runtime that answers a chat, in one shape for every kind of runtime. */
import {
  type AcpOption,
  type AgentModel,
  type AgentModelList,
  getBotsByBotIdAgentsByIdModels,
  type Model,
  type Provider,
} from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { useQuery } from '@/lib/query'
import { ACP_SESSION_RUNTIME, externalAgentModelsQueryKey, withCatalogTimeout } from '@/utils/agent-catalog'
import { isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { trimmedText } from '@/utils/records'
import { useModelsQuery, useProvidersQuery } from './api/useModels'

/** What answers a chat: the platform's own model, a direct agent, or an agent behind the agent client protocol. */
export type RuntimeKind = 'native' | 'direct' | 'acp'

/**
 * The reactive result is rebuilt as a whole when an input changes, so treat it as read-only.
 */
export interface AgentModelCatalog {
  models: readonly Model[]
  providers: readonly Provider[]
  configuredModelId: string
  configuredReasoningEffort: string
  defaultModelId: string
  /** The default effort of the selected model. */
  defaultReasoningEffort: string
  /** Missing for the platform's models, which each bring their own. */
  reasoningEfforts?: readonly AcpOption[]
  /**
   * Taken from the selected model of a direct agent, and empty if that model isn't listed. Missing
   * for the other kinds.
   */
  unavailablePermissionModes?: readonly string[]
}

/**
 * An option may be a plain value, a ref or a getter. It is read with toValue at the time of use,
 * so the computed values follow its changes.
 */
type Given<Value> = MaybeRefOrGetter<Value | undefined>

/**
 * The options that start with "acp", and refreshACP, count only for an ACP runtime, whose data the
 * caller holds. The two ids of bot and agent are needed only for a direct agent.
 */
export interface AgentModelCatalogOptions {
  runtime?: Given<string>
  botId?: Given<string>
  botAgentId?: Given<string>
  selectedModelId?: Given<string>
  projectPath?: Given<string>
  acpModels?: Given<readonly AcpOption[]>
  acpCurrentModelId?: Given<string>
  acpCurrentReasoningEffort?: Given<string>
  acpReasoningEfforts?: Given<readonly AcpOption[]>
  acpLoading?: Given<boolean>
  refreshACP?: () => Promise<unknown>
}

/**
 * Leaves out reasoningEfforts on purpose: for the platform's models the field has to stay missing,
 * not become an empty list.
 */
const EMPTY_CATALOG: AgentModelCatalog = {
  models: [],
  providers: [],
  configuredModelId: '',
  configuredReasoningEffort: '',
  defaultModelId: '',
  defaultReasoningEffort: '',
}

export const normalizePickerModels = (models: readonly AgentModel[]): Model[] =>
  models.flatMap((model) => {
    // A model whose id is blank can't be selected, so it is dropped. Returning an empty array from
    // flatMap does that.
    const id = trimmedText(model.id)
    if (!id) return []
    return {
      id,
      model_id: trimmedText(model.resolved_model_id) || id,
      name: trimmedText(model.name) || id,
      provider_id: '',
      type: 'chat',
      config: { description: trimmedText(model.description) || undefined },
    }
  })

/**
 * Turns the answer of a direct agent into a catalog. Without an answer yet, the lists are empty
 * and the texts blank.
 */
export function externalCatalog(
  answer: AgentModelList | undefined,
  selectedModelId: string,
): AgentModelCatalog {
  const models = answer?.models ?? []
  const defaultModelId = trimmedText(models.find((model) => model.default)?.id)
  const configuredModelId = trimmedText(answer?.configured_model_id)
  // The choice of the user wins over the configured model, and that over the default one. The
  // efforts, the default effort and the permission modes below all belong to this model.
  const wanted = selectedModelId || configuredModelId || defaultModelId
  // A selection may hold either id: with id "best" and resolved id "v9", both find the same model.
  // The check of `wanted` keeps an empty selection from matching a blank id.
  const selected = models.find(
    ({ id, resolved_model_id }) => wanted && [id, resolved_model_id].map(trimmedText).includes(wanted),
  )
  return {
    models: normalizePickerModels(models),
    providers: [],
    configuredModelId,
    configuredReasoningEffort: trimmedText(answer?.configured_reasoning_effort),
    defaultModelId,
    defaultReasoningEffort: trimmedText(selected?.default_reasoning_effort),
    reasoningEfforts: selected?.reasoning_efforts ?? [],
    unavailablePermissionModes: selected?.unavailable_permission_modes ?? [],
  }
}

/**
 * Sets up the queries of every kind at once and lets `kind` enable the ones in use, so the runtime
 * may change while the component stays mounted.
 */
export function useAgentModelCatalog(options: AgentModelCatalogOptions) {
  const textOf = (given: Given<string>) => trimmedText(toValue(given))
  const runtime = computed(() => textOf(options.runtime))
  // A runtime that is neither ACP nor a direct agent counts as native, and so does an empty one.
  const kind = computed((): RuntimeKind => {
    if (runtime.value === ACP_SESSION_RUNTIME) return 'acp'
    return isDirectBotAgentRuntime(runtime.value) ? 'direct' : 'native'
  })

  const models = useModelsQuery(() => kind.value === 'native')
  const providers = useProvidersQuery(() => kind.value === 'native')

  /** Only this agent's defaults depend on the folder's own settings and on the model. */
  const forClaudeCode = (given: Given<string>) => (runtime.value === 'claude-code' ? textOf(given) : '')
  // Names whose list it is: runtime, bot, agent and, for claude-code, the folder. The model is
  // left out, since a change of model keeps the same list of models.
  const scopeKey = computed(() => [
    ...externalAgentModelsQueryKey(runtime.value, textOf(options.botId), textOf(options.botAgentId)),
    forClaudeCode(options.projectPath),
  ])
  const direct = useQuery(() => {
    const path = { bot_id: textOf(options.botId), id: textOf(options.botAgentId) }
    // Empty for the other runtimes, so their key stays the same when the model changes and nothing
    // is asked again.
    const modelId = forClaudeCode(options.selectedModelId)
    const query = {
      project_path: forClaudeCode(options.projectPath) || undefined,
      model_id: modelId || undefined,
    }
    // Kept as text because two arrays with equal parts are still different objects. The answer
    // carries the scope it was asked under.
    const scope = JSON.stringify(scopeKey.value)
    return {
      key: [...scopeKey.value, modelId],
      enabled: kind.value === 'direct' && !!path.bot_id && !!path.id,
      refetchOnWindowFocus: false,
      // While a new key loads, the former answer stays visible if its scope is the same. From
      // model "m" to "other" the list remains; from agent "a1" to "a2" it is emptied, so no models
      // of another agent can be picked.
      placeholderData: (before?: { scope: string; answer: AgentModelList }) =>
        before?.scope === scope ? before : undefined,
      async query({ signal }) {
        // With throwOnError a refused request rejects, so it shows up as the error of the query
        // and not as an answer without data.
        const { data } = await getBotsByBotIdAgentsByIdModels({
          path,
          query,
          signal: withCatalogTimeout(signal),
          throwOnError: true,
        })
        return { scope, answer: data }
      },
    }
  })

  const nativeModels = computed(() => models.data.value ?? [])
  const catalog = computed((): AgentModelCatalog => {
    if (kind.value === 'native')
      return { ...EMPTY_CATALOG, models: nativeModels.value, providers: providers.data.value ?? [] }
    if (kind.value === 'direct')
      return externalCatalog(direct.data.value?.answer, textOf(options.selectedModelId))
    // No request is made for ACP: the caller passes in what the session reported. There are no
    // providers and no default model.
    return {
      ...EMPTY_CATALOG,
      models: normalizePickerModels(toValue(options.acpModels) ?? []),
      configuredModelId: textOf(options.acpCurrentModelId),
      configuredReasoningEffort: textOf(options.acpCurrentReasoningEffort),
      reasoningEfforts: toValue(options.acpReasoningEfforts),
    }
  })
  // Loading, error and refresh look only at the queries of the current kind, so a failure of
  // another kind doesn't show. For ACP the list is empty, hence no error is ever reported here.
  const queries = computed(() => ({ native: [models, providers], direct: [direct], acp: [] })[kind.value])

  return {
    kind,
    catalog,
    nativeModels,
    isLoading: computed(() =>
      kind.value === 'acp'
        ? !!toValue(options.acpLoading)
        : queries.value.some(({ isLoading }) => isLoading.value),
    ),
    error: computed(() => queries.value.find(({ error }) => error.value)?.error.value ?? undefined),
    // Waits for all queries of the kind. An ACP caller that gave no refreshACP gets a promise that
    // resolves without doing anything.
    async refresh() {
      if (kind.value === 'acp') await options.refreshACP?.()
      else await Promise.all(queries.value.map((query) => query.refetch()))
    },
  }
}
