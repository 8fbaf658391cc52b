import type { Model } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter } from 'vue'
import { useModelsQuery, useProvidersQuery } from '@/composables/api/useModels'
import { isChatModelType } from '@/utils/models'

export function useBotStepCatalog(enabled: MaybeRefOrGetter<boolean> = true) {
  const { data: models, status, error, isLoading, refetch } = useModelsQuery(enabled)
  const { data: providers } = useProvidersQuery(enabled)
  return {
    models: computed(() => models.value ?? []),
    providers: computed(() => providers.value ?? []),
    status,
    error,
    isLoading,
    refetch,
  }
}

/** The model for a first bot: a quick and cheap one, where the team has one. */
export function pickFallbackChatModelId(
  models: readonly (Model & { enabled?: boolean })[] = [],
): string | undefined {
  const usable = models.filter(
    ({ id, enable, enabled, type }) =>
      id?.trim() && enable !== false && enabled !== false && isChatModelType(type?.toLowerCase()),
  )
  const quick = usable.find(({ model_id, name = '' }) =>
    `${model_id} ${name}`.toLowerCase().includes('flash'),
  )
  return (quick ?? usable[0])?.id?.trim()
}
