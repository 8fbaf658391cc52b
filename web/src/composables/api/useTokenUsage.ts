/** What one bot's model calls have used: added up, and call by call. */
import { getBotsByBotIdTokenUsage, getBotsByBotIdTokenUsageRecords } from '@tavro/sdk'
import type { Ref } from 'vue'
import { useQuery } from '@/lib/query'

/** `to` is the day after the last one. */
export type UsageFilter = { from: string; to: string; model_id?: string; session_type?: string }
/**
 * Refs rather than plain values, so that the queries below follow a change of bot or filter.
 */
type Scope = { botId: Readonly<Ref<string>>; filter: Readonly<Ref<UsageFilter>> }

/**
 * Filters left out become empty strings, so a missing filter and an empty one share a cache entry.
 * With only dates set, the key ends in two empty strings.
 */
const scopeKey = ({ botId, filter }: Scope) => {
  const { from, to, model_id = '', session_type = '' } = filter.value
  return [botId.value, from, to, model_id, session_type]
}

export const useTokenUsage = (scope: Scope) =>
  useQuery(() => {
    // Built in the same getter as the key, so the request asks for exactly the bot and filter that
    // the key names.
    const request = { path: { bot_id: scope.botId.value }, query: scope.filter.value }
    return {
      key: ['token-usage', ...scopeKey(scope)],
      enabled: !!scope.botId.value,
      refetchOnMount: 'always',
      query: async ({ signal }) =>
        (await getBotsByBotIdTokenUsage({ ...request, signal, throwOnError: true })).data,
    }
  })

export const useTokenUsageRecords = (scope: Scope, page: Readonly<Ref<number>>, pageSize: number) =>
  useQuery(() => {
    // Pages count from 1: page 3 with 20 records a page gives an offset of 40.
    const request = {
      path: { bot_id: scope.botId.value },
      query: { ...scope.filter.value, limit: pageSize, offset: (page.value - 1) * pageSize },
    }
    // The page is part of the key, so turning a page keeps the earlier one in an entry of its own.
    return {
      key: ['token-usage-records', ...scopeKey(scope), page.value],
      enabled: !!scope.botId.value,
      refetchOnMount: 'always',
      query: async ({ signal }) =>
        (await getBotsByBotIdTokenUsageRecords({ ...request, signal, throwOnError: true })).data,
    }
  })
