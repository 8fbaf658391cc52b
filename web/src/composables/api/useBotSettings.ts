import type { QueryCache } from '@pinia/colada'
import {
  type BotSettings,
  type BotSettingsChange,
  getBotsByBotIdSettings,
  putBotsByBotIdSettings,
} from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { useQuery } from '@/lib/query'

export const botSettingsQueryKey = (botId: string) => ['bot-settings', botId]

export const useBotSettingsQuery = (
  botId: MaybeRefOrGetter<string>,
  enabled: MaybeRefOrGetter<boolean> = true,
) =>
  useQuery(() => {
    const path = { bot_id: toValue(botId) }
    return {
      key: botSettingsQueryKey(path.bot_id),
      enabled: path.bot_id !== '' && toValue(enabled),
      query: async ({ signal }) => (await getBotsByBotIdSettings({ path, signal, throwOnError: true })).data,
    }
  })

export const changeBotSettings = async (botId: string, body: BotSettingsChange): Promise<BotSettings> =>
  (await putBotsByBotIdSettings({ path: { bot_id: botId }, body, throwOnError: true })).data

/**
 * Puts saved values into the cache, so that every screen shows them at once. Cancels a read that began before the save,
 * since it would bring the former values back.
 */
export function patchCachedBotSettings(cache: QueryCache, botId: string, saved: BotSettingsChange) {
  const key = botSettingsQueryKey(botId)
  const known = cache.getQueryData<BotSettings>(key)
  if (!known) return
  cache.cancelQueries({ key })
  cache.setQueryData(key, { ...known, ...saved })
}
