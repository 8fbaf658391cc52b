import { useQuery } from '@pinia/colada'
import { getBotsByBotIdSettings } from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'

export const botSettingsQueryKey = (botId: string) => ['bot-settings', botId]

export const useBotSettingsQuery = (botId: MaybeRefOrGetter<string>) =>
  useQuery(() => {
    const path = { bot_id: toValue(botId) }
    return {
      key: botSettingsQueryKey(path.bot_id),
      enabled: path.bot_id !== '',
      query: async ({ signal }) => (await getBotsByBotIdSettings({ path, signal, throwOnError: true })).data,
    }
  })
