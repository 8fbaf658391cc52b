/** Memories by the day on which they were made, in the calendar of this device. */
import type { MemoryItem } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, ref, toValue } from 'vue'
import { formatCalendarDay } from '@/utils/date-time'

export interface MemoryGroup {
  /** As 2031-03-09. */
  date: string
  label: string
  items: MemoryItem[]
}

export interface MemoryStats {
  totalCount: number
  lastUpdatedAt: string | null
}

const MEMORY_RENDER_BATCH_SIZE = 30

const timeOf = (text = '') => Date.parse(text) || 0

/** A missing or unreadable time counts as today. */
export function dateKeyFromISO(text?: string): string {
  const date = new Date(timeOf(text) || Date.now())
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

const formatGroupLabel = (dateKey: string, locale: string) =>
  formatCalendarDay(`${dateKey}T12:00`, { locale })

function groupByDay(memories: readonly MemoryItem[]) {
  const newestFirst = memories
    .map((item) => ({ item, time: timeOf(item.created_at) }))
    .sort((a, b) => b.time - a.time)
  const days = new Map<string, MemoryItem[]>()
  for (const { item } of newestFirst) {
    const date = dateKeyFromISO(item.created_at)
    if (!days.has(date)) days.set(date, [])
    days.get(date)!.push(item)
  }
  return [...days].sort(([a], [b]) => (a < b ? 1 : -1))
}

function statsOf(memories: readonly MemoryItem[]): MemoryStats {
  let latest = { at: null as string | null, time: 0 }
  for (const { updated_at, created_at } of memories) {
    const at = updated_at || created_at || ''
    const time = timeOf(at)
    if (time > latest.time) latest = { at, time }
  }
  return { totalCount: memories.length, lastUpdatedAt: latest.at }
}

/** `groups` holds only the entries that are drawn: a few at first, and more with each `showMore`. */
export function useMemoryGroups(
  memories: MaybeRefOrGetter<readonly MemoryItem[]>,
  locale: MaybeRefOrGetter<string>,
) {
  const days = computed(() => groupByDay(toValue(memories)))
  const visibleMemoryCount = ref(MEMORY_RENDER_BATCH_SIZE)

  const groups = computed<MemoryGroup[]>((former = []) => {
    const shown: MemoryGroup[] = []
    let room = visibleMemoryCount.value
    for (const [date, all] of days.value) {
      if (room <= 0) break
      const items = all.length <= room ? all : all.slice(0, room)
      const label = formatGroupLabel(date, toValue(locale))
      // A group that keeps its identity is not drawn again.
      const known = former[shown.length]
      shown.push(known?.items === items && known.label === label ? known : { date, label, items })
      room -= items.length
    }
    return shown
  })

  return {
    groups,
    stats: computed(() => statsOf(toValue(memories))),
    hasMore: computed(() => visibleMemoryCount.value < toValue(memories).length),
    /** Call it when other entries are listed, not after a mere reload: the reader keeps their place then. */
    showFirst() {
      visibleMemoryCount.value = MEMORY_RENDER_BATCH_SIZE
    },
    showMore() {
      visibleMemoryCount.value += MEMORY_RENDER_BATCH_SIZE
    },
  }
}
