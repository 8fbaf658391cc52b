/** The team's bots and their agents. Each list is read once for all screens that show it. */
import { getBotsByBotIdAgents, getBotsQuery } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { useQuery } from '@/lib/query'

export function useBotsQuery() {
  const { data, isLoading, error, refetch } = useQuery(getBotsQuery())
  return { bots: computed(() => data.value?.items ?? []), isLoading, error, refetch }
}

export const botAgentsQueryKey = (botId: string) => ['bot-agents', botId]

export const useBotAgentsQuery = (botId: MaybeRefOrGetter<string | null | undefined>) =>
  useQuery({
    key: () => botAgentsQueryKey(toValue(botId) ?? ''),
    enabled: () => !!toValue(botId),
    async query({ signal }) {
      const path = { bot_id: toValue(botId) ?? '' }
      return (await getBotsByBotIdAgents({ path, signal, throwOnError: true })).data
    },
  })
