import { computed, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useAgentQuota } from '@/composables/api/useAgents'
import { agentQuotaNotice, agentQuotaResetTime, agentQuotaWindowLabel } from '@/utils/agent-quota'
import { BOT_AGENT_RUNTIME_CODEX } from '@/utils/bot-agent-runtimes'
import type { ChatPane } from '../useChatPane'
import type { PaneAgent } from './usePaneAgent'

/** The warning that the account of the pane's agent has reached a limit; empty until a turn with it has ended here. */
export function useUsageNotice(pane: ChatPane, agent: PaneAgent) {
  const { t, locale } = useI18n()
  const codexUsageAgentId = computed(() =>
    agent.activeDirectRuntime === BOT_AGENT_RUNTIME_CODEX && agent.composerAgent?.metadata?.auth === 'chatgpt'
      ? agent.activeBotAgentID
      : '',
  )
  const agentThatRan = ref('')
  const hasRun = () => codexUsageAgentId.value !== '' && codexUsageAgentId.value === agentThatRan.value
  const quota = useAgentQuota({
    botId: () => pane.botId,
    botAgentId: codexUsageAgentId,
    enabled: () => pane.isVisible && hasRun(),
  })

  watch(
    () => pane.streaming,
    async (streaming) => {
      if (streaming || !pane.isVisible || !codexUsageAgentId.value) return
      // The cache may hold an answer from before this turn, so also the first turn asks.
      agentThatRan.value = codexUsageAgentId.value
      await quota.refetch()
    },
  )

  return computed(() => {
    const limit = hasRun() && !quota.error.value ? agentQuotaNotice(quota.data.value) : null
    if (!limit) return ''
    const window = agentQuotaWindowLabel(limit, t)
    if (!limit.resets_at) return t('chat.codexUsage.exhaustedNoReset', { window })
    return t('chat.codexUsage.exhausted', {
      window,
      time: agentQuotaResetTime(limit.resets_at, locale.value),
    })
  })
}
