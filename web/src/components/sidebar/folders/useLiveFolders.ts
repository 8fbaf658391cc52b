import { computed } from 'vue'
import { useChatStore } from '@/store/chat-list'
import { useWorkdirsStore } from '@/store/workdirs'

/** The current bot's folders that are not archived. The folders section loads them. */
export function useLiveFolders() {
  const chat = useChatStore()
  const workdirs = useWorkdirsStore()
  return computed(() => workdirs.workdirsFor(chat.currentBotId).filter(({ id, archived }) => id && !archived))
}
