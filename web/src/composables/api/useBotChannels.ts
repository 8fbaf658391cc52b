/*
 * Joins the messaging platforms with one bot's channel configurations, giving one row for each
 * platform that is not marked `configless`. The two lists are requested together, and a failure of
 * either fails the whole read.
 */
import { type ChannelConfig, type ChannelMeta, getBotsByIdChannels, getChannels } from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { useQuery } from '@/lib/query'

export interface BotChannelItem {
  meta: ChannelMeta
  config: ChannelConfig | null
  configured: boolean
}

/** Every messaging platform that can be set up, each with the bot's configuration of it. */
export const useBotChannels = (
  botId: MaybeRefOrGetter<string>,
  { enabled = true }: { enabled?: MaybeRefOrGetter<boolean> } = {},
) =>
  useQuery(() => {
    const id = toValue(botId)
    return {
      key: ['bot-channels', id],
      enabled: id !== '' && toValue(enabled),
      staleTime: 0,
      async query({ signal }): Promise<BotChannelItem[]> {
        const [metas, configs] = await Promise.all([
          getChannels({ signal, throwOnError: true }),
          getBotsByIdChannels({ path: { id }, signal, throwOnError: true }),
        ])
        return (metas.data ?? [])
          .filter((meta) => !meta.configless)
          .map((meta) => {
            // If several configurations have the platform's type, the last one in the list wins.
            // With none, `config` is null and `configured` false.
            const config = configs.data.items?.findLast((item) => item.channel_type === meta.type) ?? null
            return { meta, config, configured: config !== null }
          })
      },
    }
  })
