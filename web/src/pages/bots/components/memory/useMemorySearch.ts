import { type MemoryItem, postBotsByBotIdMemorySearch } from '@tavro/sdk'
import { useTimeoutFn } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { toastApiError } from '@/lib/api-error-toast'
import { createGeneration } from '@/utils/generation'

const TYPING_PAUSE_MS = 300
const RESULT_LIMIT = 20

/** The server's search of a bot's memory. Only the answer to the text that is in the box counts. */
export function useMemorySearch(botId: string) {
  const { t } = useI18n()
  const searchInput = ref('')
  const searchResults = shallowRef<readonly MemoryItem[]>([])
  const searchStatus = ref<'off' | 'searching' | 'done' | 'failed'>('off')
  const searches = createGeneration()
  onScopeDispose(searches.advance)
  const delayed = useTimeoutFn(runSearch, TYPING_PAUSE_MS, { immediate: false })

  function clearSearch() {
    delayed.stop()
    searches.advance()
    searchInput.value = ''
    searchResults.value = []
    searchStatus.value = 'off'
  }

  function onSearchInput(text: string) {
    searchInput.value = text
    if (!text.trim()) return clearSearch()
    searches.advance()
    searchStatus.value = 'searching'
    delayed.start()
  }

  async function runSearch() {
    const query = searchInput.value.trim()
    if (!query) return clearSearch()
    delayed.stop()
    const isCurrent = searches.supersede()
    searchStatus.value = 'searching'
    try {
      const body = { query, limit: RESULT_LIMIT }
      const { data } = await postBotsByBotIdMemorySearch({
        path: { bot_id: botId },
        body,
        throwOnError: true,
      })
      if (!isCurrent()) return
      searchResults.value = data.results?.filter(({ memory }) => typeof memory === 'string') ?? []
      searchStatus.value = 'done'
    } catch (error) {
      if (!isCurrent()) return
      toastApiError(error, t('bots.memory.searchFailed'))
      searchResults.value = []
      searchStatus.value = 'failed'
    }
  }

  return {
    searchInput,
    searchResults,
    searchStatus,
    searchActive: computed(() => searchStatus.value !== 'off'),
    onSearchInput,
    runSearch,
  }
}
