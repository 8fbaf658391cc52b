/*
 * Keeps the document title in step with the unread total, the route and the active session for as
 * long as the calling component is mounted.
 */
import { onBeforeUnmount, watchEffect } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRoute } from 'vue-router'
import { CHAT_ROUTE_NAMES } from '@/constants/chat-routes'
import { useChatStore } from '@/store/chat-list'
import { useUnreadStore } from '@/store/unread'
import { sessionTitle } from '@/utils/session-titles'

const APP_TITLE = 'Tavro'

/** Names the window after the chat that is open, and counts what waits for the user. */
export function useChatTitle() {
  const { t } = useI18n()
  const route = useRoute()
  const chat = useChatStore()
  const unread = useUnreadStore()

  watchEffect(() => {
    const title = unread.total > 0 ? `(${unread.total}) ${APP_TITLE}` : APP_TITLE
    const session = chat.currentBotId && CHAT_ROUTE_NAMES.has(route.name) ? chat.activeSession : null
    // A tentative session adds no name, while a settled one without a title gets the translated
    // fallback.
    const isKnown = session && !chat.isSessionTentative(session.id)
    const name = isKnown && (sessionTitle(session) || t('chat.untitledSession'))
    // With 3 unread and a session titled Plans, this gives "(3) ", APP_TITLE and " · Plans".
    document.title = name ? `${title} · ${name}` : title
  })
  onBeforeUnmount(() => (document.title = APP_TITLE))
}
