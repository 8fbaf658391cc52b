import { computed } from 'vue'
import type { RouteLocationRaw } from 'vue-router'
import { useChatStore } from '@/store/chat-list'
import { useChatSelectionStore } from '@/store/chat-selection'

/** The route of the chat to which every way out of the settings leads. */
export function useBackToChatRoute() {
  const selection = useChatSelectionStore()
  const chat = useChatStore()
  return computed((): RouteLocationRaw => {
    const botId = selection.currentBotId?.trim()
    if (!botId) return { name: 'home' }
    return { name: 'bot', params: { botName: chat.bots.find(({ id }) => id === botId)?.name || botId } }
  })
}
