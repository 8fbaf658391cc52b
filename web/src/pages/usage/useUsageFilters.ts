import { getLocalTimeZone, today as todayIn } from '@internationalized/date'
import { computed, onActivated, shallowRef, watch } from 'vue'
import { useAddressQuery } from '@/composables/useAddressQuery'
import { useSyncedQueryParam } from '@/composables/useSyncedQueryParam'
import { currentTeamId } from '@/lib/api-client'
import type { DayRange } from '@/utils/day-range'
import { ALL, dayAxis, pageNumber, parseDay } from './usage-rules'

/** The choices on the usage page. They live in the address, so a reload or a copied link shows the same. */
export function useUsageFilters() {
  const address = useAddressQuery()
  const today = shallowRef(todayIn(getLocalTimeZone()))
  const defaults = {
    bot: '',
    model: ALL,
    type: ALL,
    rpage: '1',
    from: today.value.subtract({ days: 6 }).toString(),
    to: today.value.add({ days: 1 }).toString(),
  }
  const keys = Object.keys(defaults) as (keyof typeof defaults)[]
  const param = (key: keyof typeof defaults) => useSyncedQueryParam(key, defaults[key])
  const params = {
    bot: param('bot'),
    model: param('model'),
    type: param('type'),
    rpage: param('rpage'),
    from: param('from'),
    to: param('to'),
  }
  const { bot, model, type, rpage, from, to } = params

  const filter = computed(() => ({
    from: from.value,
    to: to.value,
    model_id: model.value === ALL ? undefined : model.value,
    session_type: type.value === ALL ? undefined : type.value,
  }))
  const page = computed({
    get: () => pageNumber(rpage.value),
    set: (next) => (rpage.value = String(next)),
  })

  /** The picker's end is the last day; the address names the day after it. */
  const range = computed<DayRange | undefined>(() => {
    const start = parseDay(from.value)
    const end = parseDay(to.value)?.subtract({ days: 1 })
    return start || end ? { start, end } : undefined
  })
  function chooseRange(chosen: DayRange | undefined) {
    if (!chosen?.start || !chosen.end) return
    const first = chosen.start.toString()
    const afterLast = chosen.end.add({ days: 1 }).toString()
    if (first !== from.value) from.value = first
    if (afterLast !== to.value) to.value = afterLast
  }

  // At once, so that the new filters are never asked for with the old page.
  watch(
    [bot, model, type, from, to],
    () => {
      if (rpage.value !== '1') rpage.value = '1'
    },
    { flush: 'sync' },
  )

  // Bots and models belong to a team.
  watch(
    currentTeamId,
    () => {
      for (const key of ['bot', 'model'] as const) {
        params[key].value = defaults[key]
        address.write(key, undefined)
      }
    },
    { flush: 'sync' },
  )

  // The page keeps its choices while it is hidden, but the link that leads back to it has none.
  onActivated(() => {
    today.value = todayIn(getLocalTimeZone())
    for (const key of keys) if (params[key].value !== defaults[key]) address.write(key, params[key].value)
  })

  const days = computed(() => dayAxis(from.value, to.value, today.value))
  return { bot, model, type, page, filter, range, chooseRange, days, today }
}
