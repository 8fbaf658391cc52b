/*
 * Sends the text of a search box to the server after a pause in typing, or at once through
 * `runSearch`. Each input outdates the request before it, and blank text resets everything. The
 * state runs from 'off' to 'searching' and then to 'done' or 'failed', and only the current
 * request may make that last step.
 */
import { type MemoryItem, postBotsByBotIdMemorySearch } from '@tavro/sdk'
import { useTimeoutFn } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { createGeneration } from '@/utils/generation'

const TYPING_PAUSE_MS = 300
const RESULT_LIMIT = 20

/** The server's search of a bot's memory. Only the answer to the text that is in the box counts. */
export function useMemorySearch(botId: string) {
  const searchInput = ref('')
  const searchResults = shallowRef<readonly MemoryItem[]>([])
  const searchStatus = ref<'off' | 'searching' | 'done' | 'failed'>('off')
  // Has a meaning only while the status is 'failed'; later searches leave it as it is.
  const searchError = shallowRef<unknown>()
  const searches = createGeneration()
  // An answer that arrives after the component is gone counts as outdated.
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
    // Done at the keystroke, not when the next request starts: otherwise an answer to the old text
    // could appear during the pause. Earlier results stay listed meanwhile.
    searches.advance()
    searchStatus.value = 'searching'
    delayed.start()
  }

  async function runSearch() {
    const query = searchInput.value.trim()
    if (!query) return clearSearch()
    // Enter may come within the pause, which would then send the same text again.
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
      searchError.value = error
      searchResults.value = []
      searchStatus.value = 'failed'
    }
  }

  return {
    searchInput,
    searchResults,
    searchStatus,
    searchError,
    searchActive: computed(() => searchStatus.value !== 'off'),
    onSearchInput,
    runSearch,
  }
}
