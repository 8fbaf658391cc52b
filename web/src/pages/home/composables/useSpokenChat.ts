/*
 * Watches a pane's stream and speaks a sentence when a reply ends, worded by whether it failed.
 * Callers can speak other texts through the same check that the session is being viewed.
 */
import { watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { isSessionViewed } from '@/composables/useSessionViewing'
import { announce } from '@/lib/announcer'
import type { ChatPane } from './useChatPane'

/** Announces what happens in a chat while it is on screen. For all others there are notifications. */
export function useSpokenChat(pane: ChatPane) {
  const { t } = useI18n()

  function say(text: string) {
    if (isSessionViewed(pane.sessionId)) announce(text)
  }

  watch(
    () => [pane.target.viewId, pane.sessionId, pane.streaming, pane.stopping] as const,
    ([viewId, sessionId, isStreaming], [formerViewId, formerId, wasStreaming, wasStopping]) => {
      const isSameChat = viewId === formerViewId && sessionId === formerId
      // Moving from a streaming chat to an idle one also ends "streaming", so both ids must match.
      // A reply that was being stopped ends silently.
      if (!isSameChat || isStreaming || !wasStreaming || wasStopping) return
      const last = pane.messages.findLast(({ role }) => role === 'assistant')
      const hasFailed = last?.role === 'assistant' && last.messages.some(({ type }) => type === 'error')
      say(t(hasFailed ? 'chat.spoken.failed' : 'chat.spoken.replied', { bot: botName() }))
    },
  )

  // May stand below the watch, whose callback doesn't run during setup.
  const botName = () => pane.bot?.display_name || pane.bot?.name || t('chat.agent')
  return { say, botName }
}
