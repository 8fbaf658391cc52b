import { watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { CHAT_ROUTE_NAMES } from '@/constants/chat-routes'
import { pageAddressOf } from '@/lib/page-address'
import { useAttentionFocusStore } from '@/store/attention-focus'
import { useChatStore } from '@/store/chat-list'
import { trimmedText } from '@/utils/records'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'

/** Opens the session that an address names, as those of notifications do, and what the notification was about. */
export function useSessionLinks() {
  const route = useRoute()
  const address = pageAddressOf(useRouter())
  const chat = useChatStore()
  const workbench = useWorkspaceTabsStore()
  const attention = useAttentionFocusStore()

  /**
   * The session that can be opened now. Another bot's has to wait until that bot is selected, but not for its list of
   * chats: what is typed meanwhile would go to whatever chat is in front.
   */
  function linkedSession(): string {
    const isReady = workbench.ready && CHAT_ROUTE_NAMES.has(route.name)
    const bot = chat.bots.find(({ id }) => id === chat.currentBotId)
    const addressed = trimmedText(route.params.botName)
    const isItsBot = !!addressed && (addressed === chat.currentBotId || addressed === trimmedText(bot?.name))
    return isReady && isItsBot ? trimmedText(address.comingQuery().session) : ''
  }

  function follow() {
    const { session, notice, schedule } = address.take('session', 'notice', 'schedule')
    const sessionId = session.trim()
    workbench.openSessionChat({ sessionId })
    workbench.closeMobileNav()
    if (notice === '1') attention.noticeSessionId = sessionId
    const scheduleId = schedule.trim()
    if (scheduleId) {
      workbench.selectSidebarView('schedule')
      attention.scheduleRun = { scheduleId, sessionId }
    }
  }

  watch(linkedSession, (sessionId) => sessionId && follow(), { immediate: true, flush: 'post' })
}
