/** Starts the focused pane's new chat with the bot's default agent, or says why that can't be. */
import { computed, proxyRefs, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useACPProfilesQuery } from '@/composables/api/useAgents'
import { useBotSettingsQuery } from '@/composables/api/useBotSettings'
import { useChatStore } from '@/store/chat-list'
import { hasBotPermission } from '@/utils/bot-permissions'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'
import { defaultAgentAvailability } from './default-agent'
import type { PaneAgent } from './usePaneAgent'

export type DefaultAgent = ReturnType<typeof useDefaultAgent>

export function useDefaultAgent({
  pane,
  composer,
  agent,
}: {
  pane: ChatPane
  composer: Composer
  agent: PaneAgent
}) {
  const { t } = useI18n()
  const chat = useChatStore()
  const settings = useBotSettingsQuery(() => pane.botId)
  const profiles = useACPProfilesQuery()

  const availability = computed(() => {
    // The permissions come with the list of bots; before it, "no permission" would be a guess.
    if (!pane.bot && pane.loadingChats) return { loading: true }
    return defaultAgentAvailability({
      settings: { data: settings.data.value, loading: settings.isPending.value },
      agents: { data: agent.botAgentsLoaded ? agent.botAgents : undefined, loading: agent.botAgentsLoading },
      profiles: {
        data: profiles.data.value && (profiles.data.value.items ?? []),
        loading: profiles.isPending.value,
      },
      mayRunCommands: hasBotPermission(pane.bot?.current_user_permissions, 'workspace_exec'),
    })
  })
  const defaultExternalAgentSessionInput = computed(() => availability.value.input)
  const defaultExternalAgentUnavailableMessage = computed(() =>
    availability.value.messageKey ? t(availability.value.messageKey) : '',
  )
  const loading = computed(() => availability.value.loading === true)

  const isFocused = computed(() => pane.isActive && pane.botId !== '' && pane.botId === chat.currentBotId)
  /** A new chat for which the user has chosen no agent. */
  const isUndecided = computed(() => !pane.sessionId && !chat.hasExplicitSessionSelection)

  const defaultExternalAgentComposerError = ref('')
  function clearDefaultExternalAgentComposerError() {
    const shown = defaultExternalAgentComposerError.value
    if (shown && composer.errorMessage === shown) composer.clearError()
    defaultExternalAgentComposerError.value = ''
  }

  watch(
    [defaultExternalAgentUnavailableMessage, loading, isUndecided, isFocused],
    () => {
      if (!isFocused.value) return
      clearDefaultExternalAgentComposerError()
      if (!defaultExternalAgentUnavailableMessage.value || !isUndecided.value) return
      if (!loading.value) chat.resetToEmptyComposer({}, pane.target)
      defaultExternalAgentComposerError.value = defaultExternalAgentUnavailableMessage.value
      composer.errorMessage = defaultExternalAgentUnavailableMessage.value
    },
    { immediate: true },
  )

  watch(
    [
      defaultExternalAgentSessionInput,
      loading,
      isUndecided,
      isFocused,
      () => pane.target,
      () => agent.activeIsPendingExternalAgent,
    ],
    () => {
      if (!isFocused.value || loading.value) return
      chat.cacheDefaultExternalAgentSession(defaultExternalAgentSessionInput.value ?? null)
      // Staging clears the draft's transcript, where a first message may already stand.
      if (!isUndecided.value || pane.firstSend) return
      if (!defaultExternalAgentSessionInput.value) {
        if (agent.activeIsPendingExternalAgent) chat.resetToEmptyComposer({}, pane.target)
      } else if (
        !chat.pendingExternalAgentMatchesInput(defaultExternalAgentSessionInput.value, pane.target)
      ) {
        chat.stageDefaultExternalAgentSession(defaultExternalAgentSessionInput.value, pane.target)
      }
    },
    { immediate: true },
  )

  return proxyRefs({
    /** Blocks sends while it is not empty. */
    defaultExternalAgentComposerError: computed(() =>
      chat.hasExplicitSessionSelection ? '' : defaultExternalAgentComposerError.value,
    ),
    clearDefaultExternalAgentComposerError,
  })
}
