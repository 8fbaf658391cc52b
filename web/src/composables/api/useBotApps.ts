/*
 * Reads a bot's apps under the same `bot-apps` key as `useApps.ts`, and asks nothing while the bot
 * id is empty.
 */
import { useQuery } from '@pinia/colada'
import { getBotsByBotIdApps } from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'

export const useBotAppsQuery = (botId: MaybeRefOrGetter<string>) =>
  useQuery(() => {
    const path = { bot_id: toValue(botId) }
    return {
      key: ['bot-apps', path.bot_id],
      enabled: path.bot_id !== '',
      query: async ({ signal }) => (await getBotsByBotIdApps({ path, signal, throwOnError: true })).data,
    }
  })
