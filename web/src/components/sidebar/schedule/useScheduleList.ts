/*
 * Reads a bot's schedules through the query cache and lets them be switched on and off. A switch
 * goes into the autosaved choices, which isEnabled reads before the record, so it shows without
 * waiting for the server. Saving sends the change, patches the cached list of that bot and then
 * has it refreshed. The query is keyed by bot id, so the lists of two bots don't mix.
 */
import { useQueryCache } from '@pinia/colada'
import { getBotsByBotIdSchedule, putBotsByBotIdScheduleById, type ScheduleRecord } from '@tavro/sdk'
import { computed, type Ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useAutosavedChoices } from '@/composables/use-autosave-queue'
import { toastApiError } from '@/lib/api-error-toast'
import { useQuery } from '@/lib/query'
import { refreshQueries } from '@/lib/refresh-queries'

interface Sources {
  botId: Readonly<Ref<string>>
  isShown: Readonly<Ref<boolean>>
  /** Counts up when the bot's schedules may have changed. */
  revision: Readonly<Ref<number>>
}

export const scheduleListKey = (botId: string) => ['bot-schedules', botId]

/** A bot's schedules, read only while their view is shown. */
export function useScheduleList({ botId, isShown, revision }: Sources) {
  const { t } = useI18n()
  const cache = useQueryCache()
  const { data, error, isPending, refetch } = useQuery(() => {
    const path = { bot_id: botId.value }
    return {
      key: scheduleListKey(path.bot_id),
      enabled: path.bot_id !== '' && isShown.value,
      staleTime: 0,
      query: async ({ signal }) => (await getBotsByBotIdSchedule({ path, signal, throwOnError: true })).data,
    }
  })
  const fetchSchedules = () => refetch()
  // A revision that arrives while the view is hidden, or before there is a bot, starts no request
  // here.
  watch(revision, () => {
    if (botId.value && isShown.value) void fetchSchedules()
  })

  const schedules = computed(() => data.value?.items ?? [])
  /** Names the bot too: another one may be shown before the choice is saved. */
  const keyOf = ({ id = '' }: ScheduleRecord) => `${botId.value}/${id}`
  const enabled = useAutosavedChoices({
    // A record without the field counts as enabled; an explicit false alone turns it off.
    stored: () => Object.fromEntries(schedules.value.map((each) => [keyOf(each), each.enabled !== false])),
    async save(key, isEnabled) {
      // The bot comes from the key and not from botId, which may have moved on by now: "b1/s2"
      // saves schedule s2 of bot b1.
      const [bot_id = '', id = ''] = key.split('/')
      try {
        const request = { path: { bot_id, id }, throwOnError: true } as const
        await putBotsByBotIdScheduleById({ ...request, body: { enabled: isEnabled } })
        // The list isn't read again while another view is open, and is shown first when one comes back.
        cache.setQueriesData<{ items?: ScheduleRecord[] }>(
          { key: scheduleListKey(bot_id), status: 'success' },
          (list) => ({
            items: list?.items?.map((each) => (each.id === id ? { ...each, enabled: isEnabled } : each)),
          }),
        )
      } finally {
        // This runs after a failed save too, so the list is refreshed whether or not the change
        // was taken.
        void refreshQueries(cache, scheduleListKey(bot_id))
      }
    },
    onError: (failure) => toastApiError(failure, t('bots.schedule.saveFailed')),
  })

  return {
    schedules,
    error,
    isPending,
    fetchSchedules,
    // The fallback must be ??, since || would pass over a choice of false and show the old record.
    isEnabled: (schedule: ScheduleRecord) => enabled[keyOf(schedule)] ?? schedule.enabled !== false,
    setEnabled(schedule: ScheduleRecord, isEnabled: boolean) {
      enabled[keyOf(schedule)] = isEnabled
    },
  }
}
