import { randomUUID } from 'node:crypto'
import type { ModelInput } from '@tavro/sdk'
import { Failure } from '../../core/failure'
import { dataPlane, del, get, post, put } from '../../core/route'
import type { State } from '../../core/state'
import {
  builtInModels,
  catalogOf,
  modelRecord,
  providerOf,
  type ModelCatalog,
  type StoredModel,
  usableModels,
} from '../../world/models'
import { catalogToChange, ownProvider, type TeamCall } from '../../world/providers/access'
import { testConnection } from '../../world/providers/vendors'
import { NORTHWIND } from '../../world/teams'

function modelOf({ models }: ModelCatalog, field: 'id' | 'model_id', value: string) {
  const [model, second] = models.filter((each) => each[field] === value)
  if (!model) throw new Failure(404, 'model.not_found')
  if (second) throw new Failure(409, 'model.id_ambiguous')
  return model
}

function checkVendorId({ models }: ModelCatalog, { id, provider_id, model_id }: StoredModel) {
  if (
    models.some((each) => each.id !== id && each.provider_id === provider_id && each.model_id === model_id)
  ) {
    throw new Failure(409, 'model.id_taken')
  }
}

/** Changes the switch alone, or the whole model: then a missing name is cleared. */
function updateModel(call: TeamCall, model: StoredModel, { enable, ...changes }: ModelInput) {
  if (Object.keys(changes).length > 0) {
    ownProvider(call, model.provider_id)
    const { model_id = model.model_id, type = model.type, config = model.config, name } = changes
    checkVendorId(catalogToChange(call), { ...model, model_id })
    Object.assign(model, { model_id, type, config, name })
  }
  model.enable = enable ?? model.enable
  return modelRecord(model)
}

export default dataPlane(
  get('/models', ({ state, team }) => usableModels(catalogOf(state, team.id)).map(modelRecord)),

  post('/models', (call) => {
    const {
      model_id = '',
      provider_id = '',
      type = 'chat',
      name,
      config,
    } = call.body('model_id', 'provider_id')
    const catalog = catalogToChange(call)
    const model = {
      id: randomUUID(),
      provider_id: ownProvider(call, provider_id).id,
      model_id,
      type,
      name,
      config,
      enable: true,
    }
    checkVendorId(catalog, model)
    catalog.models.push(model)
    return modelRecord(model)
  }),

  get('/models/{id}', ({ state, team, params }) =>
    modelRecord(modelOf(catalogOf(state, team.id), 'id', params.id)),
  ),

  put('/models/{id}', (call) =>
    updateModel(call, modelOf(catalogToChange(call), 'id', call.params.id), call.body()),
  ),

  get('/models/model/{modelId}', ({ state, team, params }) =>
    modelRecord(modelOf(catalogOf(state, team.id), 'model_id', params.modelId)),
  ),

  put('/models/model/{modelId}', (call) =>
    updateModel(call, modelOf(catalogToChange(call), 'model_id', call.params.modelId), call.body()),
  ),

  del('/models/{id}', (call) => {
    const catalog = catalogToChange(call)
    const model = modelOf(catalog, 'id', call.params.id)
    ownProvider(call, model.provider_id)
    catalog.models = catalog.models.filter((each) => each !== model)
  }),

  /** No vendor knows a model with "unknown" in its id. */
  post('/models/{id}/test', (call) => {
    const { model_id, provider_id } = modelOf(catalogToChange(call), 'id', call.params.id)
    const result = testConnection(call.state, ownProvider(call, provider_id))
    if (result.status !== 'ok' || !model_id.includes('unknown')) return result
    return { status: 'model_not_supported', args: { upstream: `404: no model named "${model_id}"` } }
  }),

  get('/providers/{id}/models', ({ state, team, params }) => {
    const catalog = catalogOf(state, team.id)
    const { id } = providerOf(catalog, params.id)
    return catalog.models.filter(({ provider_id }) => provider_id === id).map(modelRecord)
  }),

  /** Brings the built-in provider's models up to date. What the team has switched off stays off. */
  post('/providers/{id}/sync', ({ state, team, params }) => {
    const catalog = catalogOf(state, team.id)
    const provider = providerOf(catalog, params.id)
    if (!provider.managed) throw new Failure(400, 'http.bad_request')
    const before = catalog.models.filter(({ provider_id }) => provider_id === provider.id)
    const offered = builtInModels().map((model) => ({
      ...model,
      enable: before.find(({ id }) => id === model.id)?.enable ?? true,
    }))
    catalog.models = [...offered, ...catalog.models.filter((model) => !before.includes(model))]
    const deleted = before.filter(({ id }) => !offered.some((model) => model.id === id))
    return { synced: offered.length, deleted: deleted.length }
  }),
)

export const commands = {
  /** `{"do": "models", "count": 300}` gives Northwind a provider with a long list of models. */
  models({ count }: { count: number }, state: State) {
    const catalog = catalogOf(state, NORTHWIND)
    const provider_id = randomUUID()
    catalog.providers.push({ id: provider_id, name: 'Gateway', client_type: 'openai-completions' })
    for (let number = 1; number <= count; number += 1) {
      catalog.models.push({ id: randomUUID(), provider_id, model_id: `gateway-${number}`, type: 'chat' })
    }
  },
}
