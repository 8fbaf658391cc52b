import { useTimeoutFn, whenever } from '@vueuse/core'
import { onMounted, shallowRef } from 'vue'
import { useChatStore } from '@/store/chat-list'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'

/** The start ends after this time even without a chat, as when there is no bot or the server is slow. */
const LONGEST_START_MS = 500

/** True until the first chat has come up. What takes long to draw, and can wait, leaves that time to the composer. */
export function useChatStarting() {
  const chat = useChatStore()
  const workbench = useWorkspaceTabsStore()
  const isStarting = shallowRef(true)
  function end() {
    isStarting.value = false
  }
  whenever(() => workbench.ready && !chat.loadingChats, end, { once: true })
  const limit = useTimeoutFn(end, LONGEST_START_MS, { immediate: false })
  onMounted(() => limit.start())
  return isStarting
}
