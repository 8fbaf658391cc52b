import { getBotsByBotIdAgents } from '@tavro/sdk'
import { useI18n } from 'vue-i18n'
import { useRoute, useRouter } from 'vue-router'
import { toastApiError } from '@/lib/api-error-toast'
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
  const route = useRoute()
  const router = useRouter()
  let agentStartConsumed = false

  async function stripAgentQuery() {
    const { agent, acp, ...query } = route.query
    if (agent !== undefined || acp !== undefined) await router.replace({ query })
  }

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
    const asked = route.query.agent ?? route.query.acp
    if (typeof asked === 'string' && asked) {
      agentStartConsumed = true
      const agentId = normalizeAgentID(asked)
      try {
        if (agentId && chat.currentBotId) await startSession(chat.currentBotId, agentId)
      } catch (failure) {
        toastApiError(failure, t('chat.openExternalAgentFailed'))
      }
    }
    await stripAgentQuery()
  }
}
