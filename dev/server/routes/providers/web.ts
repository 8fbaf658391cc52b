import { randomUUID } from 'node:crypto'
import type { WebProviderInput } from '@tavro/sdk'
import type { Call } from '../../core/call'
import { Failure } from '../../core/failure'
import { dataPlane, del, get, post, put } from '../../core/route'
import { requireManager, type TeamCall } from '../../world/providers/access'
import { withKeptSecrets, withMaskedSecrets } from '../../world/providers/secrets'
import { type StoredWebProvider, WEB_META, type WebKind, webProvidersOf } from '../../world/providers/web'

const record = (provider: StoredWebProvider) => ({
  ...provider,
  config: withMaskedSecrets(provider.config ?? {}),
})

function handlersOf(kind: WebKind) {
  const listOf = ({ state, team }: TeamCall) => webProvidersOf(state, team.id)[kind]

  function named(call: TeamCall) {
    const provider = listOf(call).find(({ id }) => id === call.params.id)
    if (!provider) throw new Failure(404, `${kind}_provider.not_found`)
    return provider
  }

  function toChange(call: TeamCall) {
    requireManager(call)
    const provider = named(call)
    if (provider.provider === 'native') throw new Failure(400, 'fetch_provider.native_managed')
    return provider
  }

  return {
    list: (call: TeamCall) => listOf(call).map(record),
    one: (call: TeamCall) => record(named(call)),
    /** A new provider starts switched off. */
    create(call: Call<WebProviderInput>) {
      requireManager(call)
      const { name = '', provider = '', config } = call.body('name', 'provider')
      const isOfType = (each: { provider: string }) => each.provider === provider
      if (!WEB_META[kind].some(isOfType)) throw new Failure(400, 'search_provider.invalid_provider')
      if (listOf(call).some(isOfType)) throw new Failure(409, 'search_provider.type_conflict')
      const created = { id: randomUUID(), name, provider, enable: false, config }
      listOf(call).push(created)
      return record(created)
    },
    update(call: Call<WebProviderInput>) {
      const provider = toChange(call)
      const { name, enable, config } = call.body()
      provider.name = name?.trim() || provider.name
      provider.enable = enable ?? provider.enable
      if (config) provider.config = withKeptSecrets(config, provider.config)
      return record(provider)
    },
    remove(call: TeamCall) {
      listOf(call).splice(listOf(call).indexOf(toChange(call)), 1)
    },
  }
}

const searching = handlersOf('search')
const fetching = handlersOf('fetch')

export default dataPlane(
  get('/search-providers', searching.list),
  get('/search-providers/meta', () => WEB_META.search),
  get('/search-providers/{id}', searching.one),
  post('/search-providers', searching.create),
  put('/search-providers/{id}', searching.update),
  del('/search-providers/{id}', searching.remove),

  get('/fetch-providers', fetching.list),
  get('/fetch-providers/meta', () => WEB_META.fetch),
  get('/fetch-providers/{id}', fetching.one),
  post('/fetch-providers', fetching.create),
  put('/fetch-providers/{id}', fetching.update),
  del('/fetch-providers/{id}', fetching.remove),
)
