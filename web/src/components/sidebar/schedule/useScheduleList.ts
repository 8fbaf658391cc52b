import { getBotsByBotIdSchedule, putBotsByBotIdScheduleById, type ScheduleRecord } from '@tavro/sdk'
import { computed, reactive, type Ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { toastApiError } from '@/lib/api-error-toast'
import { useQuery } from '@/lib/query'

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
  watch(revision, () => {
    if (botId.value && isShown.value) void fetchSchedules()
  })

  const busyIds = reactive(new Set<string>())

  async function setEnabled({ id = '' }: ScheduleRecord, enabled: boolean) {
    if (busyIds.has(id)) return
    busyIds.add(id)
    try {
      const path = { bot_id: botId.value, id }
      await putBotsByBotIdScheduleById({ path, body: { enabled }, throwOnError: true })
      await fetchSchedules()
    } catch (failure) {
      toastApiError(failure, t('bots.schedule.saveFailed'))
    } finally {
      busyIds.delete(id)
    }
  }

  return {
    schedules: computed(() => data.value?.items ?? []),
    error,
    isPending,
    busyIds,
    fetchSchedules,
    setEnabled,
  }
}
