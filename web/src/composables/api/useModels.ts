/** The team's models and providers. All pickers read these two entries, so one invalidation refreshes them all. */
import { useQueryCache } from '@pinia/colada'
import { getModels, getProviders, type Model, postProvidersByIdSync, type Provider } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, ref, toValue } from 'vue'
import { useQuery } from '@/lib/query'
import { withCatalogTimeout } from '@/utils/agent-catalog'
import { modelValueOf } from '@/utils/models'

export const useModelsQuery = (enabled: MaybeRefOrGetter<boolean> = true) =>
  useQuery({
    key: ['models'],
    enabled: () => toValue(enabled),
    query: async ({ signal }) =>
      (await getModels({ signal: withCatalogTimeout(signal), throwOnError: true })).data,
  })

export const useProvidersQuery = (enabled: MaybeRefOrGetter<boolean> = true) =>
  useQuery({
    key: ['providers'],
    enabled: () => toValue(enabled),
    query: async ({ signal }) =>
      (await getProviders({ signal: withCatalogTimeout(signal), throwOnError: true })).data,
  })

function managedProviderForModel(modelId: string, models: readonly Model[], providers: readonly Provider[]) {
  const providerId = modelId && models.find((model) => modelValueOf(model) === modelId)?.provider_id
  return providerId ? providers.find(({ id, managed }) => id === providerId && managed) : undefined
}

/** Has the server bring the platform's own models up to date. */
export function useBuiltinModelSync() {
  const cache = useQueryCache()
  const running = ref(0)

  async function syncProvider(id: string) {
    if (!id) return undefined
    running.value += 1
    try {
      return (await postProvidersByIdSync({ path: { id }, throwOnError: true })).data
    } finally {
      running.value -= 1
      for (const head of ['models', 'provider-models', 'providers']) {
        // A failed reload shows as the error of its own query.
        cache.invalidateQueries({ key: [head] }).catch(() => {})
      }
    }
  }

  const syncManagedProviderForModel = (
    modelId: string,
    models: readonly Model[],
    providers: readonly Provider[],
  ) => syncProvider(managedProviderForModel(modelId, models, providers)?.id ?? '')

  return {
    syncProvider,
    isSyncing: computed(() => running.value > 0),
    managedProviderForModel,
    syncManagedProviderForModel,
  }
}
