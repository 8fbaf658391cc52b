import { computed } from 'vue'
import { useChatStore } from '@/store/chat-list'
import { asRecord } from '@/utils/records'
import { readTexts, useStoredJson } from '@/utils/stored-json'

/** Which folders of the current bot show their sessions. It lasts on this device. */
export function useExpandedFolders() {
  const chat = useChatStore()
  const idsByBot = useStoredJson('workspace-sidebar-expanded-folders', asRecord)
  const ids = computed(() => readTexts(idsByBot.value[chat.currentBotId ?? '']))
  const isExpanded = (folderId: string) => ids.value.includes(folderId)

  function toggleFolder(folderId: string) {
    if (!chat.currentBotId) return
    const next = isExpanded(folderId) ? ids.value.filter((id) => id !== folderId) : [...ids.value, folderId]
    idsByBot.value = { ...idsByBot.value, [chat.currentBotId]: next }
  }
  return { isExpanded, toggleFolder }
}
