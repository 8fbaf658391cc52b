import { computed, onActivated, watch } from 'vue'
import { useAddressQuery } from '@/composables/useAddressQuery'
import { useSyncedQueryParam } from '@/composables/useSyncedQueryParam'
import { useToday } from '@/composables/useToday'
import { currentTeamId } from '@/lib/api-client'
import type { DayRange } from '@/utils/day-range'
import { ALL, dayAxis, pageNumber, parseDay } from './usage-rules'

/** The choices on the usage page. They live in the address, so a reload or a copied link shows the same. */
export function useUsageFilters() {
  const address = useAddressQuery()
  const today = useToday()
  const lastWeek = () => ({
    from: today.value.subtract({ days: 6 }).toString(),
    to: today.value.add({ days: 1 }).toString(),
  })
  const defaults = { bot: '', model: ALL, type: ALL, rpage: '1', ...lastWeek() }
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

  /** Resets filters to their defaults, which the address leaves out. */
  function reset(...chosen: typeof keys) {
    for (const key of chosen) {
      params[key].value = defaults[key]
      address.write(key, undefined)
    }
  }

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
    if (first === from.value && afterLast === to.value) return
    from.value = first
    to.value = afterLast
  }

  // Synchronous, so that the new filters are never requested with the old page.
  watch(
    [bot, model, type, from, to],
    () => {
      if (rpage.value !== '1') rpage.value = '1'
    },
    { flush: 'sync' },
  )

  // Bots and models belong to a team.
  watch(currentTeamId, () => reset('bot', 'model'), { flush: 'sync' })

  /** The bot that the page chose by itself. */
  let proposedBot = ''
  /** Chooses a bot if the user has not, and another one when that bot is gone. */
  function proposeBot(ids: string[], preferred: string | null | undefined) {
    if (bot.value && (bot.value !== proposedBot || ids.includes(bot.value))) return
    proposedBot = ids.find((id) => id === preferred) ?? ids[0] ?? ''
    if (proposedBot) bot.value = proposedBot
    else reset('bot')
  }

  const isLastWeek = () => from.value === defaults.from && to.value === defaults.to
  /** Chosen days need both ends in the address, since a default moves on at midnight. */
  const isChosen = (key: keyof typeof defaults) =>
    key === 'from' || key === 'to' ? !isLastWeek() : params[key].value !== defaults[key]

  // The default of the last seven days moves on at midnight; days that the user has chosen stay.
  watch(
    today,
    () => {
      const wasLastWeek = isLastWeek()
      Object.assign(defaults, lastWeek())
      if (wasLastWeek) reset('from', 'to')
    },
    { flush: 'sync' },
  )

  // The page keeps its choices while it is hidden, but the link that leads back to it has none.
  onActivated(() => {
    for (const key of keys) if (isChosen(key)) address.write(key, params[key].value)
  })

  const days = computed(() => dayAxis(from.value, to.value, today.value))
  return { bot, model, type, page, filter, range, chooseRange, proposeBot, days, today }
}
