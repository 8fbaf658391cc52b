import { useTimeoutFn } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { useChatStore } from '@/store/chat-list'
import { useUnreadStore } from '@/store/unread'
import { useWorkdirsStore } from '@/store/workdirs'

/** The lists show after this time in any case. */
const LIMIT_MS = 1000

/**
 * Whether the sidebar knows what stands above the recent sessions: the inbox and the folders. Shown before, the sessions
 * would be pushed away from under the mouse.
 */
export function useSettledLists() {
  const chat = useChatStore()
  const unread = useUnreadStore()
  const workdirs = useWorkdirsStore()
  const isLate = ref(false)
  const limit = useTimeoutFn(() => (isLate.value = true), LIMIT_MS, { immediate: false })
  watch(
    () => chat.currentBotId,
    (botId) => {
      isLate.value = false
      limit.start()
      // Ask before the lists are drawn. The folders' section shows a failure.
      workdirs.ensureWorkdirs(botId).catch(() => {})
    },
    { immediate: true },
  )
  return computed(
    () =>
      isLate.value || !chat.currentBotId || (unread.isSettled && workdirs.isSettledFor(chat.currentBotId)),
  )
}
