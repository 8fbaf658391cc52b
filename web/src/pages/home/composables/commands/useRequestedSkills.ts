/** The bot's skills, and those of them that the next message asks for. Only the bot's own model uses skills. */
import { computed, proxyRefs, watch } from 'vue'
import { fetchSafeSkillCatalog } from '@/composables/api/useChat.chat-api'
import { useQuery } from '@/lib/query'
import { useChatStore } from '@/store/chat-list'
import type { RequestedSkill } from '@/store/chat/types'
import { normalizeRequestedSkills } from '@/store/chat-list.normalize'
import { isSameChat } from '../../components/chat-pane-send'
import type { PaneAgent } from '../agent/usePaneAgent'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'

export interface RequestedSkillsDeps {
  pane: ChatPane
  composer: Composer
  agent: PaneAgent
  clearCommandEvent: () => void
}

export type RequestedSkills = ReturnType<typeof useRequestedSkills>

/**
 * Skills are told apart by trimmed name: 'tides ' and 'tides' are the same one. An empty key marks
 * a skill that can't be requested.
 */
export const requestedSkillKey = ({ name }: RequestedSkill) => name.trim()

export function useRequestedSkills({ pane, composer, agent, clearCommandEvent }: RequestedSkillsDeps) {
  const chat = useChatStore()
  const skillSlashEnabled = computed(() => !agent.activeUsesExternalAgentComposer)
  // Reading the bot inside the function makes the query follow the pane, with one cache entry per
  // bot. It stays off without a bot or with an external agent.
  const catalog = useQuery(() => {
    const { botId } = pane
    return {
      key: ['bot-safe-skills-catalog', botId],
      enabled: botId !== '' && skillSlashEnabled.value,
      refetchOnWindowFocus: false,
      query: () => fetchSafeSkillCatalog(botId),
    }
  })

  // A failed refetch doesn't count while an earlier list is still there to use.
  const hasFailed = computed(() => skillSlashEnabled.value && !!catalog.error.value && !catalog.data.value)

  function forget() {
    composer.skills = []
    clearCommandEvent()
  }
  watch(
    () => pane.target,
    (target, before) => {
      // A draft that becomes a session gets a new target but is still the same chat, so its skills
      // must stay. A real change of chat drops them, or they would go out with another chat's
      // message.
      if (isSameChat(target, before, chat.draftPromoted)) clearCommandEvent()
      else forget()
    },
  )
  // Acts only when skills become disabled, as an external agent can't use those already picked.
  watch(skillSlashEnabled, (enabled) => enabled || forget())

  return proxyRefs({
    skillSlashEnabled,
    safeSkills: computed(() => (skillSlashEnabled.value ? (catalog.data.value ?? []) : [])),
    isLoading: computed(() => skillSlashEnabled.value && catalog.isPending.value),
    hasFailed,
    retry() {
      if (hasFailed.value) void catalog.refetch()
    },

    async addRequestedSkill(skill: RequestedSkill) {
      // Checked here too, so nothing is added for an external agent or without a name.
      if (!skillSlashEnabled.value || !requestedSkillKey(skill)) return
      composer.skills = normalizeRequestedSkills([...composer.skills, skill])
      // What was typed to find the skill is no part of the message.
      if (composer.text.trimStart().startsWith('/')) composer.text = ''
      clearCommandEvent()
      await composer.focus()
    },
    async removeRequestedSkill(skill: RequestedSkill) {
      // Removes by key, so an equal skill in another object goes as well.
      composer.skills = composer.skills.filter(
        (other) => requestedSkillKey(other) !== requestedSkillKey(skill),
      )
      await composer.focus()
    },
  })
}
