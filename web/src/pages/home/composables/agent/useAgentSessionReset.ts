import { deleteBotsByBotIdSessionsBySessionIdAcpRuntimeNativeSession } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { ref } from 'vue'
import { useI18n } from 'vue-i18n'
import { toastApiError } from '@/lib/api-error-toast'
import type { ChatMessage } from '@/store/chat/types'
import type { ChatPane } from '../useChatPane'

export type AgentSessionReset = ReturnType<typeof useAgentSessionReset>

/** Lets an ACP agent that can't resume its own session start a new one, in the same chat. */
export function useAgentSessionReset(pane: ChatPane) {
  const { t } = useI18n()
  const agentSessionResetMessageId = ref('')
  let isResetting = false

  return {
    canResetAgentSession: (message: ChatMessage) =>
      pane.runtimeType === 'acp_agent' &&
      message === pane.messages.at(-1) &&
      message.id !== agentSessionResetMessageId.value &&
      !pane.streaming &&
      !pane.readOnly,

    async handleResetAgentSession(messageId: string) {
      if (!pane.botId || !pane.sessionId || isResetting) return
      isResetting = true
      try {
        const path = { bot_id: pane.botId, session_id: pane.sessionId }
        await deleteBotsByBotIdSessionsBySessionIdAcpRuntimeNativeSession({ path, throwOnError: true })
        agentSessionResetMessageId.value = messageId
        toast.success(t('chat.externalAgent.resetSessionDone'))
      } catch (failure) {
        toastApiError(failure, t('chat.externalAgent.resetSessionFailed'))
      } finally {
        isResetting = false
      }
    },
  }
}
