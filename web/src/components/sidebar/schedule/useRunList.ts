import type { ScheduleRun } from '@tavro/sdk'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { clamp } from '@vueuse/core'
import type { ScheduleRunPage } from '@/composables/api/useScheduleRuns'
import { createGeneration } from '@/utils/generation'

/** Few at first, so that one busy schedule doesn't push the others out of sight. */
const PAGE_SIZE = 4
const MAX_REFRESH = 100

export type FetchRuns = (page: { limit: number; cursor?: string }) => Promise<ScheduleRunPage>

/** The runs of one schedule, newest first. A failure keeps those that are shown. */
export function useRunList(fetchRuns: FetchRuns) {
  const runs = shallowRef<readonly ScheduleRun[]>([])
  const nextCursor = ref<string>()
  const pending = ref<'newest' | 'older'>()
  const failed = ref<'newest' | 'older'>()
  const isLoaded = ref(false)
  const requests = createGeneration()
  onScopeDispose(requests.advance)

  async function load(which: 'newest' | 'older', page: Parameters<FetchRuns>[0]) {
    const isCurrent = requests.supersede()
    pending.value = which
    failed.value = undefined
    try {
      const answer = await fetchRuns(page)
      if (!isCurrent()) return
      const kept = which === 'older' ? runs.value : []
      const known = new Set(kept.map(({ log_id }) => log_id))
      runs.value = [...kept, ...answer.items.filter(({ log_id }) => !known.has(log_id))]
      nextCursor.value = answer.nextCursor
      isLoaded.value = true
    } catch (error) {
      if (!isCurrent()) return
      console.warn('[schedule] loading the runs failed', error)
      failed.value = which
    }
    pending.value = undefined
  }

  /** Asks for as many as are shown, so the list doesn't collapse under the reader. */
  const reload = () => load('newest', { limit: clamp(runs.value.length, PAGE_SIZE, MAX_REFRESH) })

  async function loadMore() {
    if (nextCursor.value && !pending.value)
      await load('older', { limit: 2 * PAGE_SIZE, cursor: nextCursor.value })
  }

  const retry = () => (failed.value === 'older' ? loadMore() : reload())

  return { runs, nextCursor, pending, failed, isLoaded, reload, loadMore, retry }
}
