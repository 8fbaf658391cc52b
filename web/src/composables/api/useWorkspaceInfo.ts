import { getBotsByBotIdContainer } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { useQuery } from '@/lib/query'
import { resolveBotWorkspaceBackend } from '@/utils/workspace-runtime'

export const workspaceInfoQueryKey = (botId: string) => ['bot-container-overview', botId]
export const workspaceMetricsQueryKey = (botId: string) => ['bot-container-metrics-overview', botId]

/** The kind and state of a bot's workspace. The record is null when there is none or it cannot be read. */
export function useWorkspaceInfo(botId: MaybeRefOrGetter<string>) {
  const { data, refetch } = useQuery(() => {
    const path = { bot_id: toValue(botId) }
    return {
      key: workspaceInfoQueryKey(path.bot_id),
      enabled: path.bot_id !== '',
      query: async ({ signal }) => (await getBotsByBotIdContainer({ path, signal })).data ?? null,
    }
  })
  const backend = computed(() => resolveBotWorkspaceBackend(data.value?.workspace_backend))
  return { info: data, backend, refetch }
}
