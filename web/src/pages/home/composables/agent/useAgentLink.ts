import { getBotsByBotIdAgents } from '@tavro/sdk'
import { useI18n } from 'vue-i18n'
import { useRouter } from 'vue-router'
import { toastApiError } from '@/lib/api-error-toast'
import { pageAddressOf } from '@/lib/page-address'
import { useChatStore } from '@/store/chat-list'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import { createACPNoProjectPath } from '@/utils/acp-profiles'
import { normalizeAgentID } from '@/utils/bot-agent-runtimes'
import { botAgentProvider, isBotAgentEnabled } from '@/utils/bot-agents'

/** An address with `?agent=codex` (formerly `?acp=`) starts a chat with that agent, once in the life of the page. */
export function useAgentLink() {
  const { t } = useI18n()
  const chat = useChatStore()
  const workbench = useWorkspaceTabsStore()
  const address = pageAddressOf(useRouter())
  let agentStartConsumed = false

  async function startSession(botId: string, agentId: string) {
    const { data } = await getBotsByBotIdAgents({ path: { bot_id: botId }, throwOnError: true })
    const botAgentId = data.items?.find(
      (agent) => isBotAgentEnabled(agent) && botAgentProvider(agent) === agentId,
    )?.id
    if (!botAgentId || chat.currentBotId !== botId) return
    const tabId = workbench.activeId
    const { session } = await chat.createExternalAgentSession({
      botAgentId,
      agentId,
      projectPath: createACPNoProjectPath(),
    })
    if (workbench.activeId === tabId) workbench.openSessionChat({ sessionId: session.id })
  }

  return async function maybeStartExternalAgentSession() {
    if (agentStartConsumed) return
    const { agent, acp } = address.take('agent', 'acp')
    const agentId = normalizeAgentID(agent || acp)
    if (!agentId) return
    agentStartConsumed = true
    try {
      if (chat.currentBotId) await startSession(chat.currentBotId, agentId)
    } catch (failure) {
      toastApiError(failure, t('chat.openExternalAgentFailed'))
    }
  }
}
