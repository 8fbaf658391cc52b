import { randomUUID } from 'node:crypto'
import { Failure } from '../core/failure'
import { dataPlane, get, post } from '../core/route'
import type { State } from '../core/state'
import {
  builtInModels,
  catalogOf,
  modelRecord,
  providerOf,
  providerRecord,
  usableModels,
} from '../world/models'
import { NORTHWIND } from '../world/teams'

export default dataPlane(
  get('/providers', ({ state, team }) => catalogOf(state, team.id).providers.map(providerRecord)),

  get('/models', ({ state, team }) => usableModels(catalogOf(state, team.id)).map(modelRecord)),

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
