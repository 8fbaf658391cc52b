import { computed } from 'vue'
import { asRecord } from '@/utils/records'
import { useChatStore } from '@/store/chat-list'
import { useStoredJson } from '@/utils/stored-json'

/** Whether a section of the panel is folded. Each bot has its own state, which lasts on this device. */
export function useCollapsedSection(key: string) {
  const chat = useChatStore()
  const collapsedByBot = useStoredJson(key, asRecord)
  const isCollapsed = computed(() => !!chat.currentBotId && collapsedByBot.value[chat.currentBotId] === true)

  function toggle() {
    if (!chat.currentBotId) return
    collapsedByBot.value = { ...collapsedByBot.value, [chat.currentBotId]: !isCollapsed.value }
  }
  return { isCollapsed, toggle }
}
