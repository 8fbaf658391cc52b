/** Search and fetch providers share their cards and their form. This table holds all that differs. */
import {
  deleteFetchProvidersById,
  deleteSearchProvidersById,
  getFetchProvidersById,
  getFetchProvidersMeta,
  getSearchProvidersById,
  getSearchProvidersMeta,
  postFetchProviders,
  postSearchProviders,
  type ProviderMeta,
  putFetchProvidersById,
  putSearchProvidersById,
  type SearchProvider,
} from '@tavro/sdk'

export const MANAGED_PROVIDER = 'tavro'
export const NATIVE_PROVIDER = 'native'
const BASE_SEARCH_PROVIDER_TYPES = [
  'brave',
  'bing',
  'google',
  'tavily',
  'sogou',
  'serper',
  'searxng',
  'jina',
  'exa',
  'bocha',
  'duckduckgo',
  'yandex',
  'deepseek',
]

export const WEB_KINDS = {
  search: {
    getMeta: getSearchProvidersMeta,
    read: getSearchProvidersById,
    create: postSearchProviders,
    update: putSearchProvidersById,
    remove: deleteSearchProvidersById,
    types: (meta: ProviderMeta[]) => [
      ...meta.map(({ provider }) => provider).filter((type) => type === MANAGED_PROVIDER),
      ...BASE_SEARCH_PROVIDER_TYPES,
    ],
    managedTypes: [MANAGED_PROVIDER],
    placeholderCards: 4,
    texts: {
      names: 'webSearch.providerNames',
      title: 'webSearch.searchProviders',
      hint: 'webSearch.searchHint',
      empty: 'webSearch.empty',
      saved: 'webSearch.saveSuccess',
      deleted: 'webSearch.deleteSuccess',
      deleteFailed: 'webSearch.deleteFailed',
      deleteConfirm: 'webSearch.deleteConfirm',
    },
  },
  fetch: {
    getMeta: getFetchProvidersMeta,
    read: getFetchProvidersById,
    create: postFetchProviders,
    update: putFetchProvidersById,
    remove: deleteFetchProvidersById,
    types: (meta: ProviderMeta[]) => meta.map(({ provider }) => provider).filter(Boolean),
    managedTypes: [MANAGED_PROVIDER, NATIVE_PROVIDER],
    placeholderCards: 3,
    texts: {
      names: 'webSearch.fetchProviderNames',
      title: 'webSearch.fetchProviders',
      hint: 'webSearch.fetchHint',
      empty: 'webSearch.emptyFetch',
      saved: 'webSearch.saveFetchSuccess',
      deleted: 'webSearch.deleteFetchSuccess',
      deleteFailed: 'webSearch.deleteFetchFailed',
      deleteConfirm: 'webSearch.deleteFetchConfirm',
    },
  },
}

/** The managed type, then those that are on, those that are stored but off, and the rest. */
export function cardRank({ id, provider, enable }: SearchProvider): number {
  if (provider === MANAGED_PROVIDER) return 0
  if (enable !== false) return 1
  return id ? 2 : 3
}
