/*
 * Reads a bot's compaction logs one page at a time. `load` serves page changes and the moment the
 * logs come into view: it sets `isLoading` and, on failure, shows a toast and restores the page
 * number. The poll repeats the read of the current page without touching `isLoading`. Either way
 * an answer is stored only if its generation check still holds when it arrives.
 */
import { type CompactionLog, getBotsByBotIdCompactionLogs } from '@tavro/sdk'
import { type Ref, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { toastApiError } from '@/lib/api-error-toast'
import { createGeneration } from '@/utils/generation'

export const PAGE_SIZE = 20
const POLL_INTERVAL = 15_000

/** One page of a bot's compaction logs, kept fresh while `isShown`. */
export function useCompactionLogs(botId: string, isShown: Ref<boolean>) {
  const { t } = useI18n()
  /** Undefined until a page has been read. The page's number changes together with its entries. */
  const logs = shallowRef<{ page: number; entries: CompactionLog[]; total: number }>()
  const page = ref(1)
  const isLoading = ref(false)
  const reads = createGeneration()

  async function read(isCurrent: () => boolean) {
    // Noted before the request, since `page` may change while it runs. Page 3 asks for offset 40.
    const asked = page.value
    const { data } = await getBotsByBotIdCompactionLogs({
      path: { bot_id: botId },
      query: { limit: PAGE_SIZE, offset: (asked - 1) * PAGE_SIZE },
      throwOnError: true,
    })
    if (isCurrent()) logs.value = { page: asked, entries: data.items ?? [], total: data.total_count ?? 0 }
  }

  async function load(wanted = page.value) {
    const isCurrent = reads.supersede()
    page.value = wanted
    isLoading.value = true
    try {
      await read(isCurrent)
    } catch (failure) {
      if (!isCurrent()) return
      // Back to the page whose entries are still held, or to 1 if none was ever read.
      page.value = logs.value?.page ?? 1
      toastApiError(failure, t('bots.compaction.loadFailed'))
    } finally {
      if (isCurrent()) isLoading.value = false
    }
  }

  watch(isShown, (shown) => shown && load())
  useVisiblePoll(() => !isLoading.value && read(reads.begin()), POLL_INTERVAL, { enabled: isShown })

  return { logs, page, isLoading, load }
}

export function formatDuration({ started_at, completed_at }: CompactionLog): string {
  // A time that can't be parsed gives NaN, which fails `>= 0` just as a negative span does. 1500
  // becomes "1.5s".
  const ms = Date.parse(completed_at ?? '') - Date.parse(started_at ?? '')
  // A missing end may come as the year 1.
  if (!(ms >= 0)) return '—'
  return ms < 1000 ? `${ms}ms` : `${(ms / 1000).toFixed(1)}s`
}
