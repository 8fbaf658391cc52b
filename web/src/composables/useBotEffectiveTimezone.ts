import { computed, type MaybeRefOrGetter } from 'vue'
import { useBotSettingsQuery } from './api/useBotSettings'

/** The zone in which a bot's schedules fire. It may differ from the zone of this computer. */
export function useBotEffectiveTimezone(botId: MaybeRefOrGetter<string>) {
  const { data, isPending } = useBotSettingsQuery(botId)
  return { timezone: computed(() => data.value?.effective_timezone?.trim() || undefined), isPending }
}
