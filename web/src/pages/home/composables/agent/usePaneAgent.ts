/** Who answers in a pane: the bot's own model, an agent over ACP, or a direct agent in the bot's workspace. */
import { computed, proxyRefs, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { useBotAgentsQuery } from '@/composables/api/useBots'
import { useACPRuntime } from '@/composables/useACPRuntime'
import { apiErrorStatus } from '@/lib/api-error'
import { useChatStore } from '@/store/chat-list'
import type { ChatViewTarget } from '@/store/chat/types'
import { isDirectBotAgentRuntime, normalizeAgentID } from '@/utils/bot-agent-runtimes'
import { type BotAgent, botAgentName, isBotAgentEnabled, sessionAgentProvider } from '@/utils/bot-agents'
import { isSameJson, trimmedText } from '@/utils/records'
import type { ChatPane } from '../useChatPane'

export type PaneAgent = ReturnType<typeof usePaneAgent>

export function usePaneAgent(pane: ChatPane) {
  const { t } = useI18n()
  const chat = useChatStore()
  const agentsQuery = useBotAgentsQuery(() => pane.botId)
  const botAgents = computed(() => agentsQuery.data.value?.items ?? [])

  const chatTarget = computed(() => chat.chatTargetFor(pane.target))
  const stagedInput = computed(() => chat.pendingExternalAgentStateFor(pane.target)?.input)
  const activeIsPendingExternalAgent = computed(() => chatTarget.value.isPendingExternalAgent)
  const activeUsesExternalAgentComposer = computed(() => chatTarget.value.isExternalAgent)
  const activeUsesACPRuntime = computed(() => pane.runtimeType === 'acp_agent')
  const activeDirectRuntime = computed(() =>
    isDirectBotAgentRuntime(pane.runtimeType) ? pane.runtimeType : '',
  )

  const activeBotAgentID = computed(
    () => trimmedText(pane.session?.bot_agent_id) || trimmedText(stagedInput.value?.botAgentId),
  )
  const activeACPAgentId = computed(() =>
    pane.session
      ? sessionAgentProvider(pane.runtimeType, pane.session, botAgents.value)
      : normalizeAgentID(stagedInput.value?.agentId),
  )
  const activeACPProjectPath = computed(() => trimmedText(chatTarget.value.metadata.project_path))

  /** A session outlives its agent's record, and is then named after its provider. */
  const composerAgent = computed((): BotAgent | undefined => {
    if (!activeUsesExternalAgentComposer.value) return undefined
    return (
      botAgents.value.find(({ id }) => id === activeBotAgentID.value) ?? {
        runtime: activeDirectRuntime.value || 'acp',
        metadata: { provider: activeDirectRuntime.value || activeACPAgentId.value || 'acp' },
      }
    )
  })

  const acp = useACPRuntime({
    target: () => pane.target,
    pending: activeIsPendingExternalAgent,
    enabled: () => activeUsesACPRuntime.value && pane.botId !== '',
    agentId: activeACPAgentId,
    projectPath: activeACPProjectPath,
  })

  /** The chat whose newly picked agent is being prepared. The pane may show another chat by now. */
  const preparingFor = shallowRef<ChatViewTarget>()

  return proxyRefs({
    botAgents,
    /** False until the list is there, also when it failed. */
    botAgentsLoaded: computed(() => agentsQuery.data.value !== undefined),
    botAgentsLoading: agentsQuery.isPending,
    /** For a user who may not see the agents (403), none have failed to load. */
    botAgentsFailed: computed(() => {
      const failure = agentsQuery.error.value
      return !!failure && !agentsQuery.data.value && apiErrorStatus(failure) !== 403
    }),
    reloadBotAgents: () => agentsQuery.refetch(),
    enabledBotAgents: computed(() => botAgents.value.filter((agent) => agent.id && isBotAgentEnabled(agent))),

    /** The agent chosen for the draft; undefined once there is a session. */
    stagedInput,
    activeIsPendingExternalAgent,
    activeUsesExternalAgentComposer,
    activeUsesACPRuntime,
    activeDirectRuntime,
    activeUsesDirectRuntime: computed(() => activeDirectRuntime.value !== ''),
    activeBotAgentID,
    activeACPAgentId,
    activeACPProjectPath,
    /** Names the ACP configuration that an operation was started for. */
    acpOperationScope: computed(() => {
      const { botId, sessionId, viewId } = pane.target
      return JSON.stringify([botId, sessionId, viewId, activeACPAgentId.value, activeACPProjectPath.value])
    }),
    acp: proxyRefs(acp),

    composerAgent,
    composerAgentName: computed(() =>
      composerAgent.value ? botAgentName(composerAgent.value) : t('chat.agentTavro'),
    ),
    preparingFor,
    /** True while the picked agent is being prepared. */
    agentChanging: computed(() => isSameJson(preparingFor.value, pane.target)),
  })
}
