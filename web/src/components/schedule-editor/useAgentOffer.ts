import type { AcpOption, Model } from '@tavro/sdk'
import { computed } from 'vue'
import { fetchACPAgentOptions } from '@/composables/api/useChat.chat-api'
import { useQuery } from '@/lib/query'
import type { EffortOption } from '@/utils/reasoning-effort'
import { firstText, trimmedText } from '@/utils/records'

const choicesOf = (options: AcpOption[] = []): EffortOption[] =>
  options
    .map(({ id, name, description }) => ({
      value: trimmedText(id),
      label: firstText(name, id),
      description: trimmedText(description) || undefined,
    }))
    .filter(({ value }) => value)

/** The models and efforts of an ACP agent. Each agent has its own entry, so a late answer never shows under another. */
export function useAgentOffer(agent: () => { botId: string; agentId: string; botAgentId: string }) {
  const { data, error, isLoading, refetch } = useQuery(() => {
    const { botId, agentId, botAgentId } = agent()
    return {
      key: ['acp-agent-offer', botId, agentId, botAgentId],
      enabled: !!botId && !!agentId,
      // Each read starts the agent.
      refetchOnWindowFocus: false,
      refetchOnReconnect: false,
      query: () => fetchACPAgentOptions(botId, { agentId, botAgentId }),
    }
  })

  return {
    error,
    isLoading,
    refetch,
    isLoaded: computed(() => data.value !== undefined),
    models: computed(() =>
      choicesOf(data.value?.models?.available_models).map(({ value, label, description }): Model => ({
        id: value,
        model_id: value,
        name: label,
        type: 'chat',
        config: { description },
      })),
    ),
    efforts: computed(() => choicesOf(data.value?.reasoning?.available_efforts)),
    currentEffort: computed(() => trimmedText(data.value?.reasoning?.current_effort)),
  }
}
