/** Has the server list a vendor's models: to import them, or to show them before a provider is stored. */
import { useQueryCache } from '@pinia/colada'
import {
  getProvidersCatalogModels,
  getProviderTemplatesById,
  postProvidersByIdImportCatalogModels,
  postProvidersByIdImportModels,
  type Provider,
} from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { computed } from 'vue'
import { useI18n } from 'vue-i18n'
import { suggestedModelCompatibilities } from '@/constants/client-types'
import { providerSource } from '@/lib/model-sources'
import { useQuery } from '@/lib/query'
import { trimmedText } from '@/utils/records'

type ImportOptions = { fromEndpoint?: boolean; skipModelIds?: string[]; headers?: Record<string, string> }

export const MODEL_QUERY_KEYS = ['provider-models', 'models']

/** Marks the entries stale whose key begins with one of the heads; those in view are read again. */
export function useRefresh() {
  const cache = useQueryCache()
  return (...heads: string[]) => {
    // A failed reload shows as the error of its own query.
    for (const head of heads) cache.invalidateQueries({ key: [head] }).catch(() => {})
  }
}

export function useProviderModelCatalog() {
  const { t } = useI18n()
  const refresh = useRefresh()

  async function syncProviderModelCatalog(
    id: string,
    defaultCompatibilities?: string[],
    catalogOptions?: { skipModelIds?: string[] },
    headers?: Record<string, string>,
  ) {
    const request = { path: { id }, headers, throwOnError: true } as const
    const { data } = await (catalogOptions
      ? postProvidersByIdImportCatalogModels({
          ...request,
          body: { skip_model_ids: catalogOptions.skipModelIds },
        })
      : postProvidersByIdImportModels({
          ...request,
          body: defaultCompatibilities && { default_compatibilities: defaultCompatibilities },
        }))
    refresh(...MODEL_QUERY_KEYS)
    if (data.catalog?.stale) toast.warning(t('models.catalogStale'))
    return data
  }

  async function importProviderModels(
    provider: Partial<Provider>,
    { fromEndpoint, skipModelIds, headers }: ImportOptions = {},
  ) {
    if (!provider.id) throw new Error('provider is missing')
    if (!providerSource(provider))
      return syncProviderModelCatalog(
        provider.id,
        suggestedModelCompatibilities(provider.client_type),
        undefined,
        headers,
      )
    return syncProviderModelCatalog(
      provider.id,
      undefined,
      fromEndpoint ? undefined : { skipModelIds },
      headers,
    )
  }

  return { syncProviderModelCatalog, importProviderModels }
}

export const usePublicCatalog = (
  source: () => string | undefined,
  clientType: () => string | undefined,
  enabled = () => true,
) =>
  useQuery({
    key: () => ['public-catalog', source() ?? '', clientType() ?? ''],
    enabled: () => Boolean(enabled() && source() && clientType()),
    staleTime: 30_000,
    query: async ({ signal }) =>
      (
        await getProvidersCatalogModels({
          query: { source: source(), client_type: clientType() },
          signal,
          throwOnError: true,
        })
      ).data,
  })

export function useProviderTemplateModels(templateId: () => string | undefined) {
  const id = () => trimmedText(templateId())
  const query = useQuery({
    key: () => ['provider-template-models', id()],
    enabled: () => id() !== '',
    query: async ({ signal }) =>
      (await getProviderTemplatesById({ path: { id: id() }, signal, throwOnError: true })).data,
  })
  const models = computed(() =>
    (query.data.value?.models ?? []).filter((model) => trimmedText(model.model_id)),
  )
  return { models, query }
}
