/** The bot's memory model, saved as it is chosen, and the team's embedding model, saved on request. */
import { useQueryCache } from '@pinia/colada'
import { getMemoryConfig, putMemoryConfig } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { computed, type Ref, ref } from 'vue'
import { useI18n } from 'vue-i18n'
import {
  changeBotSettings,
  patchCachedBotSettings,
  useBotSettingsQuery,
} from '@/composables/api/useBotSettings'
import { useServerSyncedScalar } from '@/composables/useServerSynced'
import { toastApiError } from '@/lib/api-error-toast'
import { useQuery } from '@/lib/query'
import { useMemoryAction } from './useMemoryAction'

const CONFIG_KEY = ['memory-config']

/**
 * `choose` shows the new model at once and queues its save. A success goes into the cached
 * settings, a failure puts the confirmed model back.
 */
export function useMemoryModel(botId: string, enabled: Readonly<Ref<boolean>>) {
  const { t } = useI18n()
  const cache = useQueryCache()
  const { data: settings, error, refetch } = useBotSettingsQuery(botId, enabled)
  const modelId = ref('')
  useServerSyncedScalar(modelId, {
    source: () => settings.value,
    server: (known) => known?.memory_llm_model_id ?? '',
    identity: (known) => (known ? botId : 'loading'),
  })

  async function save(value: string) {
    // Read when this save has its turn, not when the model was chosen. After 'a' was saved, going
    // back to 'former' therefore differs from the confirmed value and is sent. Nothing is sent
    // while the settings are unknown.
    const confirmed = settings.value?.memory_llm_model_id ?? ''
    if (!settings.value || value === confirmed) return
    try {
      const data = await changeBotSettings(botId, { memory_llm_model_id: value })
      // If the user went back to the former model meanwhile, the choice would look untouched, and follow this answer.
      const chosen = modelId.value
      patchCachedBotSettings(cache, botId, data)
      modelId.value = chosen
      toast.success(t('memory.saveSuccess'))
    } catch (failure) {
      // Falls back only if the failed value is still the one shown. A later choice stays, as its
      // own save is next in the queue.
      if (modelId.value === value) modelId.value = confirmed
      toastApiError(failure, t('common.saveFailed'))
    }
  }

  // Saves run one after another, so answers cannot cross. `save` catches a refused request itself,
  // and the queue goes on after it.
  let lastSave = Promise.resolve()
  function choose(value: string) {
    modelId.value = value
    lastSave = lastSave.then(() => save(value))
  }

  return { modelId, isLoaded: computed(() => !!settings.value), error, refetch, choose }
}

/**
 * Unlike the bot's model, a choice here only changes `modelId` and makes it dirty; nothing is sent
 * before `save`. The configuration has no bot id in its key, so each bot's page shares it.
 */
export function useEmbeddingModel(enabled: Readonly<Ref<boolean>>) {
  const { t } = useI18n()
  const cache = useQueryCache()
  const {
    data: config,
    error,
    refetch,
  } = useQuery({
    key: CONFIG_KEY,
    enabled: () => enabled.value,
    // `throwOnError` turns a refused read into the query's `error`, and the signal lets a
    // cancelled query abort its request.
    query: async ({ signal }) => (await getMemoryConfig({ signal, throwOnError: true })).data,
  })
  const modelId = ref('')
  useServerSyncedScalar(modelId, {
    source: () => config.value,
    server: (known) => known?.embedding_model_id ?? '',
    identity: (known) => (known ? 'builtin' : 'loading'),
  })
  const { isRunning: isSaving, run } = useMemoryAction()

  const save = () =>
    run(t('common.saveFailed'), async () => {
      const { data } = await putMemoryConfig({
        body: { embedding_model_id: modelId.value },
        throwOnError: true,
      })
      // A read that began before the save may still be open. It is cancelled first, or its older
      // answer could replace the one set here.
      cache.cancelQueries({ key: CONFIG_KEY })
      cache.setQueryData(CONFIG_KEY, data)
      toast.success(t('memory.saveSuccess'))
    })

  return {
    modelId,
    isLoaded: computed(() => !!config.value),
    isDirty: computed(() => !!config.value && modelId.value !== (config.value.embedding_model_id ?? '')),
    isSaving,
    error,
    refetch,
    save,
  }
}
