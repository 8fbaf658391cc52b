/** The team's bots and their agents. Each list is read once for all screens that show it. */
import type { QueryCache } from '@pinia/colada'
import { getBotsByBotIdAgents, getBotsQueryKey } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { useQuery } from '@/lib/query'
import { fetchBots } from './useChat.chat-api'

export const botsQuery = () => ({
  key: getBotsQueryKey(),
  query: async () => ({ items: await fetchBots() }),
})

/** Reads the bots anew for the chat. The screens that list them take the same answer, also if they ask meanwhile. */
export function fetchBotsForAll(queries: QueryCache) {
  const reading = fetchBots()
  const entry = queries.ensure(botsQuery())
  const query = async () => ({ items: await reading })
  queries.fetch(entry, { ...entry.options!, query }).catch(() => {}) // The chat tells of a failure.
  return reading
}

export function useBotsQuery() {
  const { data, isLoading, error, refetch } = useQuery(botsQuery())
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
