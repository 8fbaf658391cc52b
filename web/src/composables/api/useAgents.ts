/** What the server knows about external agents beyond a bot's list of them. */
import { useQuery } from '@pinia/colada'
import { getAcpProfiles, getBotsByBotIdAgentsByIdQuota } from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'

export const useACPProfilesQuery = (enabled: MaybeRefOrGetter<boolean> = true) =>
  useQuery({
    key: ['acp-profiles'],
    enabled: () => toValue(enabled),
    query: async ({ signal }) => (await getAcpProfiles({ signal, throwOnError: true })).data,
  })

export interface AgentQuotaOptions {
  botId: MaybeRefOrGetter<string>
  botAgentId: MaybeRefOrGetter<string>
  enabled: () => boolean
}

/** Callers refetch when they know that the usage changed. */
export const useAgentQuota = ({ botId, botAgentId, enabled }: AgentQuotaOptions) =>
  useQuery(() => {
    const path = { bot_id: toValue(botId), id: toValue(botAgentId) }
    return {
      key: ['agent-quota', path.bot_id, path.id],
      enabled: !!path.bot_id && !!path.id && enabled(),
      refetchOnWindowFocus: false,
      refetchOnReconnect: false,
      query: async ({ signal }) =>
        (await getBotsByBotIdAgentsByIdQuota({ path, signal, throwOnError: true })).data,
    }
  })
