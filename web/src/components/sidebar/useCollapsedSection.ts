import { computed } from 'vue'
import { isRecord } from '@/utils/records'
import { useChatStore } from '@/store/chat-list'
import { useStoredJson } from '@/utils/stored-json'

const readRecord = (stored: unknown) => (isRecord(stored) ? stored : {})

/** Whether a section of the panel is folded. Each bot has its own state, which lasts on this device. */
export function useCollapsedSection(key: string) {
  const chat = useChatStore()
  const collapsedByBot = useStoredJson(key, readRecord)
  const isCollapsed = computed(() => !!chat.currentBotId && collapsedByBot.value[chat.currentBotId] === true)

  function toggle() {
    if (!chat.currentBotId) return
    collapsedByBot.value = { ...collapsedByBot.value, [chat.currentBotId]: !isCollapsed.value }
  }
  return { isCollapsed, toggle }
}
