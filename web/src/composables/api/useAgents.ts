/** What the server knows about external agents beyond a bot's list of them. */
import {
  type AgentAccount,
  getAcpProfiles,
  getBotsByBotIdAgentsByIdAccount,
  getBotsByBotIdAgentsByIdQuota,
} from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { apiErrorStatus } from '@/lib/api-error'
import { useQuery } from '@/lib/query'

export const useACPProfilesQuery = () =>
  useQuery({
    key: ['acp-profiles'],
    query: async ({ signal }) => (await getAcpProfiles({ signal, throwOnError: true })).data,
  })

export interface AgentQueryOptions {
  botId: MaybeRefOrGetter<string>
  botAgentId: MaybeRefOrGetter<string>
  enabled: () => boolean
}

export const agentAccountQueryKey = (botId: string, botAgentId: string) => [
  'agent-account',
  botId,
  botAgentId,
]
export const agentQuotaQueryKey = (botId: string, botAgentId: string) => ['agent-quota', botId, botAgentId]

/** Not read again on a return to the window, since the server has to ask the agent's own process. */
export const useAgentAccount = ({ botId, botAgentId, enabled }: AgentQueryOptions) =>
  useQuery(() => {
    const path = { bot_id: toValue(botId), id: toValue(botAgentId) }
    return {
      key: agentAccountQueryKey(path.bot_id, path.id),
      enabled: !!path.bot_id && !!path.id && enabled(),
      refetchOnWindowFocus: false,
      refetchOnReconnect: false,
      async query({ signal }): Promise<AgentAccount> {
        try {
          return (await getBotsByBotIdAgentsByIdAccount({ path, signal, throwOnError: true })).data
        } catch (error) {
          if (apiErrorStatus(error) === 404) return { signed_in: false }
          throw error
        }
      },
    }
  })

/** Not read again by itself: callers refetch when they know that the usage changed. */
export const useAgentQuota = ({ botId, botAgentId, enabled }: AgentQueryOptions) =>
  useQuery(() => {
    const path = { bot_id: toValue(botId), id: toValue(botAgentId) }
    return {
      key: agentQuotaQueryKey(path.bot_id, path.id),
      enabled: !!path.bot_id && !!path.id && enabled(),
      refetchOnWindowFocus: false,
      refetchOnReconnect: false,
      query: async ({ signal }) =>
        (await getBotsByBotIdAgentsByIdQuota({ path, signal, throwOnError: true })).data,
    }
  })
