/*
 * Loads a bot's memories and its memory status as two independent reads. Each has its own
 * generation counter: a new call outdates the former one, and an outdated answer returns before it
 * touches any state, the loading flag included. Reads in the background differ only in what a
 * failure does to the data already there.
 */
import {
  getBotsByBotIdMemory,
  getBotsByBotIdMemoryStatus,
  type MemoryItem,
  type MemoryStatus,
} from '@tavro/sdk'
import { computed, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { useApiErrorState } from '@/composables/useApiErrorState'
import { createGeneration } from '@/utils/generation'

/** A bot's whole memory and its status. They stay out of the query cache, which is copied to the device. */
export function useBotMemory(botId: string) {
  const { t } = useI18n()
  const path = { bot_id: botId }

  const memories = shallowRef<readonly MemoryItem[]>([])
  const isLoading = ref(false)
  const loadError = useApiErrorState()
  const listLoads = createGeneration()

  // True from a successful load until a failure that is reported. Before the first list there is
  // nothing to keep, so even a background failure is shown then.
  let isListShown = false

  /** In the background, a failure leaves the present list as it is. */
  async function loadMemories({ inBackground = false } = {}) {
    const isCurrent = listLoads.supersede()
    const keepsList = inBackground && isListShown
    isLoading.value = true
    loadError.message.value = ''
    try {
      const { data } = await getBotsByBotIdMemory({ path, throwOnError: true })
      if (!isCurrent()) return
      // Entries need an id and a text, though the text may be empty. An answer without `results`
      // gives an empty list.
      memories.value = data.results?.filter(({ id, memory }) => id && typeof memory === 'string') ?? []
      isListShown = true
    } catch (error) {
      if (!isCurrent()) return
      console.error('[memory] loading the memories failed', error)
      isListShown = keepsList
      if (!keepsList) loadError.setError(error, () => t('common.loadFailed'))
    }
    isLoading.value = false
  }

  const status = shallowRef<MemoryStatus>()
  const isStatusLoading = ref(false)
  const statusLoads = createGeneration()

  async function loadMemoryStatus({ inBackground = false } = {}) {
    const isCurrent = statusLoads.supersede()
    isStatusLoading.value = true
    // Without `throwOnError` a failure comes back as `error`, so no catch is needed here.
    const { data, error } = await getBotsByBotIdMemoryStatus({ path })
    if (!isCurrent()) return
    if (error) console.error('[memory] loading the status failed', error)
    // After a failure `data` is undefined: in the foreground that clears the old status, in the
    // background the old status stays.
    if (data || !inBackground) status.value = data
    isStatusLoading.value = false
  }

  return {
    memories,
    isLoading,
    loadError: loadError.error,
    status,
    isStatusLoading,
    canSemanticCompact: computed(() => status.value?.compact?.semantic === true),
    showDegradedBanner: computed(() => {
      // Before the status is known, all of these are undefined or 0 and no banner shows. A failing
      // pgvector matters only once there are sources.
      const { degraded, pgvector, source_count = 0 } = status.value ?? {}
      return degraded === true || (pgvector?.ok === false && source_count > 0)
    }),
    loadMemories,
    loadMemoryStatus,
  }
}
