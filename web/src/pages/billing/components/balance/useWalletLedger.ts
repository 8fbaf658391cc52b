import { getLocalTimeZone } from '@internationalized/date'
import { computed, type MaybeRefOrGetter, ref, shallowRef, watch } from 'vue'
import { useWalletTransactions } from '@/composables/api/useBilling'
import { currentTeamId } from '@/lib/api-client'
import type { DayRange } from '@/utils/day-range'
import { trimmedText } from '@/utils/records'

export const CATEGORIES = ['ALL', 'TOPUP', 'PROMO', 'CHARGE', 'REFUND'] as const
export type WalletLedger = ReturnType<typeof useWalletLedger>

/** The first and the last millisecond of the range's local days. */
export function timeBoundsOf(range: DayRange | undefined, timeZone = getLocalTimeZone()) {
  if (!range?.start) return undefined
  const nextMidnight = (range.end ?? range.start).add({ days: 1 }).toDate(timeZone)
  return {
    start: range.start.toDate(timeZone).toISOString(),
    end: new Date(nextMidnight.getTime() - 1).toISOString(),
  }
}

/** The wallet's transactions: their filters, the page that is shown, and its read. */
export function useWalletLedger(enabled: MaybeRefOrGetter<boolean>) {
  const category = ref<(typeof CATEGORIES)[number]>('ALL')
  const range = shallowRef<DayRange>()
  const pageSize = ref(10)
  /** The cursor of the shown page; empty for the latest one. */
  const anchor = shallowRef<{ after?: string; before?: string }>({})
  const bounds = computed(() => timeBoundsOf(range.value))

  const query = useWalletTransactions({
    cursor: () => anchor.value.after,
    beforeCursor: () => anchor.value.before,
    pageSize,
    category,
    startTime: () => bounds.value?.start,
    endTime: () => bounds.value?.end,
    enabled,
  })

  function showLatest() {
    anchor.value = {}
  }
  function showOlder() {
    const after = trimmedText(query.data.value?.next_cursor)
    if (after) anchor.value = { after }
  }
  function showNewer() {
    const before = trimmedText(query.data.value?.prev_cursor)
    if (before) anchor.value = { before }
  }
  function clearFilters() {
    category.value = 'ALL'
    range.value = undefined
    showLatest()
  }

  // Synchronous, since a cursor is invalid under another filter or team.
  watch([category, range, pageSize], showLatest, { flush: 'sync' })
  watch(currentTeamId, clearFilters, { flush: 'sync' })

  const isFiltered = computed(() => category.value !== 'ALL' || !!bounds.value)
  return { category, range, pageSize, query, isFiltered, showLatest, showOlder, showNewer, clearFilters }
}
