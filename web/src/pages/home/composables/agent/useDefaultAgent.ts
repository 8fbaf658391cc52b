/** Tells the chat store which agent answers the bot's new chats by default, or says why it can't. */
import { computed, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useACPProfilesQuery } from '@/composables/api/useAgents'
import { useBotSettingsQuery } from '@/composables/api/useBotSettings'
import { useChatStore } from '@/store/chat-list'
import { hasBotPermission } from '@/utils/bot-permissions'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'
import { type DefaultAgentAvailability, defaultAgentAvailability } from './default-agent'
import type { PaneAgent } from './usePaneAgent'

export interface DefaultAgentDeps {
  pane: ChatPane
  composer: Composer
  agent: PaneAgent
}

export function useDefaultAgent({ pane, composer, agent }: DefaultAgentDeps) {
  const { t } = useI18n()
  const chat = useChatStore()
  const settings = useBotSettingsQuery(() => pane.botId)
  const profiles = useACPProfilesQuery()

  const availability = computed((): DefaultAgentAvailability => {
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
  watch(
    [() => pane.botId, availability],
    ([botId, { input, loading }]) => {
      if (botId && !loading) chat.setDefaultAgent(botId, input ?? null)
    },
    { immediate: true, flush: 'sync' },
  )

  const isUndecided = computed(() => !pane.sessionId && chat.chosenAgentFor(pane.target) === undefined)
  const unavailableReason = computed(() => {
    const { messageKey } = availability.value
    return messageKey && isUndecided.value ? t(messageKey) : ''
  })
  watch(
    unavailableReason,
    (reason, before) => {
      if (before && composer.errorMessage === before) composer.clearError()
      if (reason) composer.errorMessage = reason
    },
    { immediate: true },
  )

  return {
    unavailableReason,
    /** It isn't known yet who is to answer. */
    isUnknown: computed(() => isUndecided.value && availability.value.loading === true),
  }
}
