import { nextTick, watch } from 'vue'
import { activeKeyboardDialog } from '@/lib/keyboard-gate'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import type { ChatPane } from '../useChatPane'

/** Moves the keyboard into the composer when the workbench asks for that, as it does when a chat is opened. */
export function useComposerFocus(pane: ChatPane, field: () => HTMLElement | null) {
  const workbench = useWorkspaceTabsStore()

  function isAsked() {
    const request = workbench.pendingChatInputFocus
    const { botId, sessionId, viewId } = pane.target
    const isOurs = request?.panelId === viewId && request.botId === botId && request.sessionId === sessionId
    return isOurs && pane.isActive && pane.isVisible && pane.isOnChatPage
  }

  watch(
    isAsked,
    async (isWanted) => {
      if (!isWanted) return
      workbench.pendingChatInputFocus = null
      await nextTick()
      if (!activeKeyboardDialog()) field()?.focus({ preventScroll: true })
    },
    { immediate: true },
  )
}
