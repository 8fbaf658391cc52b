/*
 * Holds a catalog of providers and models for each team, and shapes both for answers. catalogOf
 * fills in a starting catalog on a team's first access and hands out the stored object itself, so
 * a caller that changes it changes the team's catalog. Models refer to providers by provider_id,
 * and usableModels resolves that with providerOf, which throws on an unknown id; a provider
 * therefore has to leave together with its models. providerRecord and modelRecord build new
 * objects and leave the stored ones as they are.
 */
import type { Model, ModelConfig, Provider } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { slice, type State } from '../core/state'
import { stableId } from '../seed/sections'
import { withMaskedSecrets } from './providers/secrets'
import { templateOfDriver } from './providers/templates'
import { NORTHWIND } from './teams'

export type StoredProvider = Provider & { id: string }
/**
 * Leaves out reasoning because modelRecord derives it from config.reasoning on each read; a stored
 * copy could disagree with the configuration.
 */
export type StoredModel = Omit<Model, 'reasoning'> & { id: string; provider_id: string }

/** A team's providers, and the models of all of them. */
export interface ModelCatalog {
  providers: StoredProvider[]
  models: StoredModel[]
}

const BUILT_IN = stableId('provider tavro')
const OPENAI = stableId('provider openai')

/**
 * The given config is spread last and replaces defaults key by key, not deeply: Swift's modalities
 * drop pdf altogether, while its max_output_tokens stays at 16,000. The id comes from model_id
 * alone, so a model_id should occur once in a catalog.
 */
function chatModel(provider_id: string, model_id: string, name: string, config: ModelConfig): StoredModel {
  return {
    id: stableId(`model ${model_id}`),
    model_id,
    name,
    provider_id,
    type: 'chat',
    enable: true,
    config: {
      schema_version: 2,
      modalities: { input: ['text', 'image', 'pdf'], output: ['text'] },
      tool_call: true,
      context_window: 200_000,
      max_output_tokens: 16_000,
      ...config,
    },
  }
}

/** The models that the platform offers to every team. */
export const builtInModels = () => [
  chatModel(BUILT_IN, 'swift', 'Swift', {
    description: 'Fast answers for everyday questions',
    modalities: { input: ['text', 'image'], output: ['text'] },
    context_window: 64_000,
  }),
  chatModel(BUILT_IN, 'deep', 'Deep', {
    description: 'Thinks first: for code, numbers and long texts',
    reasoning: {
      efforts: ['low', 'medium', 'high'],
      toggle: true,
      default: { enabled: true, effort: 'medium' },
    },
  }),
]

/**
 * A function rather than a constant, so each team gets arrays of its own to push to. The managed
 * flag is what makes ownProvider refuse changes with a 403.
 */
const startingCatalog = (): ModelCatalog => ({
  providers: [
    {
      id: BUILT_IN,
      name: 'Tavro',
      client_type: 'openai-responses',
      icon: 'tavro',
      enable: true,
      managed: true,
    },
  ],
  models: builtInModels(),
})

function northwindCatalog(): ModelCatalog {
  const { providers, models } = startingCatalog()
  providers.push({
    id: OPENAI,
    name: 'OpenAI',
    client_type: 'openai-responses',
    icon: 'openai',
    enable: true,
    config: { base_url: 'https://api.openai.com/v1', api_key: 'made-up-for-the-stand-in-7f3a' },
    metadata: { catalog: 'openai', source: 'openai' },
  })
  models.push(
    chatModel(OPENAI, 'gpt-4.1', 'GPT-4.1', { description: 'With your own key', context_window: 1_000_000 }),
    chatModel(OPENAI, 'o4-mini', 'o4-mini', {
      reasoning: { efforts: ['low', 'medium', 'high'], default: { enabled: true, effort: 'low' } },
    }),
    {
      id: stableId('model text-embedding-3-small'),
      model_id: 'text-embedding-3-small',
      provider_id: OPENAI,
      type: 'embedding',
      enable: true,
      config: { schema_version: 2, dimensions: 1536 },
    },
  )
  // Each key must be a driver in the template rows, or the destructuring below throws. The speech
  // entry needs no settings; the transcription entry adds its key to the template's base_url.
  const setUp = { 'edge-speech': {}, 'openai-transcription': { api_key: 'made-up-for-the-stand-in-7f3a' } }
  for (const [client_type, config] of Object.entries(setUp)) {
    const { id, name, icon, default_config, models: offered } = templateOfDriver(client_type)!
    const provider_id = stableId(`provider ${client_type}`)
    providers.push({
      id: provider_id,
      provider_template_id: id,
      name,
      icon,
      client_type,
      enable: true,
      config: { ...default_config, ...config },
    })
    // These models keep their template's type, speech or transcription, so usableModels leaves
    // them out unless the caller asks for those types.
    models.push(
      ...offered.map((model) => ({
        ...model,
        id: stableId(`model ${model.model_id}`),
        provider_id,
        enable: true,
      })),
    )
  }
  return { providers, models }
}

const catalogs = slice('model-catalogs', () => new Map([[NORTHWIND, northwindCatalog()]]))

export function catalogOf(state: State, teamId: string): ModelCatalog {
  const catalog = catalogs(state).get(teamId) ?? startingCatalog()
  // Stores a fresh catalog before returning it; otherwise the next call would build another one
  // and earlier changes would be lost.
  catalogs(state).set(teamId, catalog)
  return catalog
}

export function providerOf(catalog: ModelCatalog, id: string): StoredProvider {
  const provider = catalog.providers.find((known) => known.id === id)
  if (!provider) throw new Failure(404, 'provider.not_found')
  return provider
}

/** Finds a model by its own id or its vendor's. */
export const findModel = (catalog: ModelCatalog, id: string) =>
  catalog.models.find((model) => model.id === id || model.model_id === id)

/** The models that pickers offer: switched on, at a provider that is switched on. */
export const usableModels = (catalog: ModelCatalog, types = ['chat', 'embedding']) =>
  catalog.models.filter(
    ({ type = 'chat', enable, config, provider_id }) =>
      types.includes(type) &&
      enable !== false &&
      config?.catalog_available !== false &&
      providerOf(catalog, provider_id).enable !== false,
  )

/**
 * For answers, not for storing: writing the result back would replace the real keys with their
 * masks.
 */
export const providerRecord = (provider: StoredProvider): Provider => ({
  ...provider,
  config: withMaskedSecrets(provider.config ?? {}),
})

/** The model as the API answers it, with the efforts that its configuration offers. */
export function modelRecord(model: StoredModel): Model {
  const reasoning = model.config?.reasoning
  if (!reasoning) return { ...model, reasoning: { supported: false } }
  const tiers = reasoning.efforts ?? []
  // A model that can be switched on but has no levels gets the single effort "enabled". Deep has
  // levels, so it keeps low, medium and high, can be disabled and defaults to medium; o4-mini has
  // no toggle, so it can't be disabled.
  const efforts = tiers.length === 0 && reasoning.toggle ? ['enabled'] : tiers
  return {
    ...model,
    reasoning: {
      supported: true,
      efforts,
      can_disable: reasoning.toggle === true && reasoning.off !== 'rejected',
      default_off: reasoning.default?.enabled === false,
      default_effort: reasoning.default?.effort ?? efforts[0],
    },
  }
}
