/** The agent picker, which chooses who answers a chat before its first message. */
import { computed, proxyRefs, ref } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRouter } from 'vue-router'
import { useChatStore } from '@/store/chat-list'
import { normalizeBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { type BotAgent, botAgentProvider } from '@/utils/bot-agents'
import { hasBotPermission } from '@/utils/bot-permissions'
import { trimmedText } from '@/utils/records'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'
import type { PaneAgent } from './usePaneAgent'

export const AGENT_SWITCH_TIMEOUT_MS = 120_000

export class AgentSwitchTimeout extends Error {}

/** Limits the wait for an agent switch. The work itself goes on, and its options are still taken when they come. */
export function withAgentSwitchTimeout<Value>(work: Promise<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new AgentSwitchTimeout()), AGENT_SWITCH_TIMEOUT_MS)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

export interface AgentChoiceDeps {
  pane: ChatPane
  composer: Composer
  agent: PaneAgent
  isConfigPending: () => boolean
}

export function useAgentChoice({ pane, composer, agent, isConfigPending }: AgentChoiceDeps) {
  const { t } = useI18n()
  const chat = useChatStore()
  const router = useRouter()
  const agentPopoverOpen = ref(false)

  const canAddAgent = computed(() => hasBotPermission(pane.bot?.current_user_permissions, 'manage'))
  const canChangeAgent = computed(
    () =>
      pane.botId !== '' &&
      !pane.sessionId &&
      !pane.readOnly &&
      !pane.loadingMessages &&
      !pane.streaming &&
      !pane.creatingSession &&
      !composer.isReadingFiles &&
      !agent.agentChanging &&
      !isConfigPending() &&
      pane.messages.length === 0,
  )

  async function selectBotAgent(chosen: BotAgent) {
    const botAgentId = trimmedText(chosen.id)
    const agentId = botAgentProvider(chosen)
    if (!botAgentId || !agentId || !canChangeAgent.value) return
    agentPopoverOpen.value = false
    if (agent.activeUsesExternalAgentComposer && agent.activeBotAgentID === botAgentId) return

    const { target } = pane
    const runtime = normalizeBotAgentRuntime(chosen.runtime) || 'acp'
    agent.preparingFor = target
    composer.clearError()
    try {
      chat.chooseAgent({ botAgentId, runtime, agentId }, target)
      if (runtime === 'acp') await withAgentSwitchTimeout(chat.ensurePendingACPRuntime(target))
    } catch (failure) {
      if (!agent.agentChanging) return
      if (failure instanceof AgentSwitchTimeout) composer.errorMessage = t('chat.agentSwitchTimeout')
      else composer.setError(failure, t('chat.agentSwitchFailed'))
    } finally {
      if (agent.preparingFor === target) agent.preparingFor = undefined
    }
  }

  function selectTavroAgent() {
    if (!canChangeAgent.value) return
    agentPopoverOpen.value = false
    chat.chooseAgent(null, pane.target)
    composer.clearError()
  }

  async function openAgentSettings(addAgent: boolean) {
    const botName = pane.bot?.name || pane.botId
    if (!botName || (addAgent && !canAddAgent.value)) return
    agentPopoverOpen.value = false
    const query = { tab: 'agents', ...(addAgent && { addAgent: pane.botId }) }
    await router.push({ name: 'bot-detail', params: { botName }, query })
  }

  return proxyRefs({
    agentPopoverOpen,
    canAddAgent,
    canChangeAgent,
    selectBotAgent,
    selectTavroAgent,
    openAgentSettings,
  })
}
