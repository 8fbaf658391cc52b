/** What the composer's model menu lists, marks and says. */
import type { ModelReasoningOptions } from '@tavro/sdk'
import type { AgentModelCatalog } from '@/composables/useAgentModelCatalog'
import { isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { findModel, modelNameOf } from '@/utils/models'
import {
  displayedEffort,
  effortLabel,
  type EffortOption,
  REASONING_EFFORT_DISABLE,
} from '@/utils/reasoning-effort'
import { trimmedText } from '@/utils/records'
import type { Translate } from '@/utils/translate'

export interface ModelChoiceInput {
  runtime: string
  isNative: boolean
  catalog: AgentModelCatalog
  /** The model and effort of the chat view. */
  modelId: string
  effort: string
  botModelId: string
  /** The reasoning options of the platform's model that would answer. */
  reasoning: ModelReasoningOptions | undefined
  isCatalogLoading: boolean
  isResolving: boolean
}

/**
 * Gives undefined when the catalog has no list of efforts, and an empty list when all its ids are
 * blank. A name that only repeats the id is replaced by the translated label.
 */
function agentEffortOptions(
  { catalog, runtime }: ModelChoiceInput,
  t: Translate,
): EffortOption[] | undefined {
  const options = catalog.reasoningEfforts?.flatMap(({ id, name, description }) => {
    const value = trimmedText(id)
    const ownName = trimmedText(name)
    return value
      ? { value, label: ownName && ownName !== value ? ownName : effortLabel(value, t), description }
      : []
  })
  // An agent without a known default effort needs an entry with an empty value, or the user could
  // not go back to having chosen none. It is not added to an empty list.
  const needsDefaultEntry = runtime === 'codex' && !catalog.defaultReasoningEffort
  return options?.length && needsDefaultEntry
    ? [{ value: '', label: t('chat.modelDefault') }, ...options]
    : options
}

export function describeModelChoice(input: ModelChoiceInput, t: Translate) {
  const { catalog, isNative } = input
  const isDirect = isDirectBotAgentRuntime(input.runtime)
  // The configured model comes before the catalog's default. Other runtimes get an empty id, which
  // later leads to the general default label.
  const agentDefault = isDirect ? catalog.configuredModelId || catalog.defaultModelId : ''
  const defaultModelId = isNative ? input.botModelId : agentDefault
  const nameOf = (id: string) => {
    const model = findModel(catalog.models, id)
    return model ? modelNameOf(model) : id
  }
  // Undefined when there is no default or its id is just "default", as naming it would say
  // nothing.
  const defaultLabel =
    defaultModelId && defaultModelId !== 'default'
      ? t('chat.modelDefaultNamed', { model: nameOf(defaultModelId) })
      : undefined

  // The bot's own model is left out here: it is reported as the default, not as the choice.
  const wantedId = input.modelId || agentDefault
  const model = findModel(catalog.models, wantedId)
  // Uses the id of the menu entry, so that a resolved id such as "v9" becomes "best" and can be
  // marked. An id that the catalog lacks is kept.
  const modelId = model?.id || wantedId

  // The order matters: a model that was found wins, then an id without an entry, and only then the
  // words for no choice at all.
  function labelOfModel() {
    if (model) return modelNameOf(model)
    // The ids of the platform's models mean nothing to the user.
    if (modelId && isNative) return t(input.isCatalogLoading ? 'common.loading' : 'common.unavailableOption')
    if (modelId) return modelId
    if (input.runtime === 'codex') return t(input.isCatalogLoading ? 'common.loading' : 'chat.modelOverride')
    if (isNative) return t(input.isResolving ? 'common.loading' : 'common.none')
    return t('chat.modelDefault')
  }

  const reasoningOptions = agentEffortOptions(input, t)
  const reasoningEffort =
    input.effort || (isDirect ? catalog.configuredReasoningEffort || catalog.defaultReasoningEffort : '')

  /** Empty while the model doesn't reason. */
  function labelOfEffort() {
    // An empty effort ends here, before the search could find the default entry, whose value is
    // empty too. Otherwise the button would read "Best · Default".
    if (!isNative)
      return reasoningEffort && reasoningOptions?.find(({ value }) => value === reasoningEffort)?.label
    // The raw choice is passed on, since the platform's model may not offer it and then shows
    // another effort.
    const shown = displayedEffort(input.effort, input.reasoning)
    return shown === REASONING_EFFORT_DISABLE ? '' : effortLabel(shown, t)
  }

  const modelLabel = labelOfModel()
  return {
    modelId,
    modelLabel,
    defaultModelId,
    noneLabel: isDirect ? defaultLabel : undefined,
    reasoningEffort,
    reasoningOptions,
    modelTriggerLabel: [modelLabel, labelOfEffort()].filter(Boolean).join(' · '),
  }
}
