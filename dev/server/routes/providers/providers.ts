import { randomUUID } from 'node:crypto'
import type { CatalogModel, Provider, ProviderTemplate } from '@tavro/sdk'
import { Failure } from '../../core/failure'
import { dataPlane, del, get, post, put } from '../../core/route'
import { catalogOf, type ModelCatalog, providerOf, providerRecord } from '../../world/models'
import { catalogToChange, ownProvider, type TeamCall } from '../../world/providers/access'
import { withKeptSecrets } from '../../world/providers/secrets'
import { domainOf, templates } from '../../world/providers/templates'
import { deviceSignIns, reachVendor, testConnection, vendorModels } from '../../world/providers/vendors'

function checkName({ providers }: ModelCatalog, { id, name, client_type }: Provider) {
  if (!name.trim()) throw new Failure(400, 'request.field_required', { field: 'name' })
  const other = providers.find(
    (each) => each.id !== id && each.name === name && domainOf(each.client_type) === domainOf(client_type),
  )
  if (other) throw new Failure(409, other.managed ? 'provider.name_reserved' : 'provider.name_taken')
}

function addProvider(call: TeamCall, given: Provider) {
  const catalog = catalogToChange(call)
  const provider = { ...given, id: randomUUID(), enable: given.enable ?? true }
  checkName(catalog, provider)
  catalog.providers.push(provider)
  return providerRecord(provider)
}

function templateOf(id: string) {
  const template = templates.find((each) => each.id === id)
  if (!template) throw new Failure(404, 'provider_template.not_found')
  return template
}

function forTeam(template: ProviderTemplate, { state, team }: TeamCall): ProviderTemplate {
  const configured = catalogOf(state, team.id).providers.some(
    (each) => each.provider_template_id === template.id,
  )
  return { ...template, configured, metadata: { configured } }
}

/** New models start switched off; those that the provider has keep their name and switch. */
function importModels(
  catalog: ModelCatalog,
  provider_id: string,
  offered: CatalogModel[],
  skip: string[] = [],
) {
  const result = { created: 0, updated: 0, skipped: 0 }
  for (const model of offered) {
    const known = catalog.models.find(
      (each) => each.provider_id === provider_id && each.model_id === model.model_id,
    )
    if (skip.includes(model.model_id)) {
      result.skipped += 1
    } else if (known) {
      known.config = { ...model.config, ...known.config }
      result.updated += 1
    } else {
      catalog.models.push({ ...model, id: randomUUID(), provider_id, enable: false })
      result.created += 1
    }
  }
  return result
}

function publicCatalog(source: string | null | undefined) {
  if (!source) throw new Failure(404, 'provider.catalog_source_not_found')
  return vendorModels(source)
}

export default dataPlane(
  get('/providers', ({ state, team }) =>
    catalogOf(state, team.id)
      .providers.filter(({ client_type }) => domainOf(client_type) === 'llm')
      .map(providerRecord),
  ),
  get('/providers/{id}', ({ state, team, params }) =>
    providerRecord(providerOf(catalogOf(state, team.id), params.id)),
  ),

  post('/providers', (call) => {
    const { name = '', client_type, icon, enable, config, metadata } = call.body('name', 'client_type')
    return addProvider(call, { name, client_type, icon, enable, config, metadata })
  }),

  post('/providers/from-template', (call) => {
    const { template_id, domain, name, config } = call.body('template_id', 'domain', 'name')
    const template = templateOf(template_id)
    if (template.domain !== domain) throw new Failure(400, 'provider_template.domain_mismatch')
    return addProvider(call, {
      name,
      client_type: template.driver,
      icon: template.icon,
      provider_template_id: template.id,
      config: { ...template.default_config, ...config },
    })
  }),

  put('/providers/{id}', (call) => {
    const catalog = catalogToChange(call)
    const provider = providerOf(catalog, call.params.id)
    const { enable, ...changes } = call.body()
    if (provider.managed && Object.keys(changes).length > 0)
      throw new Failure(403, 'provider.managed_readonly')
    const { name = provider.name, client_type = provider.client_type, metadata = provider.metadata } = changes
    checkName(catalog, { id: provider.id, name, client_type })
    Object.assign(provider, { name, client_type, metadata, enable: enable ?? provider.enable })
    if (changes.config) provider.config = withKeptSecrets(changes.config, provider.config)
    return providerRecord(provider)
  }),

  del('/providers/{id}', (call) => {
    const catalog = catalogToChange(call)
    const { id } = ownProvider(call)
    catalog.providers = catalog.providers.filter((provider) => provider.id !== id)
    catalog.models = catalog.models.filter(({ provider_id }) => provider_id !== id)
    deviceSignIns(call.state).delete(id)
  }),

  post('/providers/{id}/test', (call) => ({
    ...testConnection(call.state, ownProvider(call)),
    request_id: call.requestId,
  })),

  get('/providers/catalog/models', ({ query }) => ({ models: publicCatalog(query.get('source')) })),

  post('/providers/{id}/import-catalog-models', (call) => {
    const { id, metadata } = ownProvider(call)
    return importModels(
      catalogToChange(call),
      id,
      publicCatalog(metadata?.source),
      call.body().skip_model_ids,
    )
  }),

  post('/providers/{id}/import-models', (call) => {
    const provider = ownProvider(call)
    reachVendor(call.state, provider)
    const vendor = provider.metadata?.catalog ?? provider.name.toLowerCase().replaceAll(' ', '-')
    return importModels(catalogToChange(call), provider.id, vendorModels(vendor))
  }),

  get('/provider-templates', (call) =>
    templates
      .filter(({ domain }) => domain === (call.query.get('domain') ?? domain))
      .map((template) => ({ ...forTeam(template, call), models: undefined })),
  ),
  get('/provider-templates/{id}', (call) => forTeam(templateOf(call.params.id), call)),
)
