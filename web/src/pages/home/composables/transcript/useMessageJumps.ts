/*
 * Brings a message into view by two routes that share the pane's scroller. A reply jump is called
 * with an external id, which the chat store turns into a message id. A notice jump starts by
 * itself once the attention store names this pane's session, reading is allowed and messages are
 * present.
 */
import { nextTick, type Ref, watch } from 'vue'
import { useAttentionFocusStore } from '@/store/attention-focus'
import { useChatStore } from '@/store/chat-list'
import { prefersReducedMotion } from '@/utils/environment'
import { findMessageElement } from './transcript-places'
import { isNotifyNotice } from '../messages/message-render-nodes'
import type { ChatPane } from '../useChatPane'
import type { ChatScroll } from './useChatScroll'

/** Scrolls to a message from elsewhere: from a quote of it, or from a notification. */
export function useMessageJumps(
  pane: ChatPane,
  scroll: ChatScroll,
  scrollEl: Readonly<Ref<HTMLElement | null>>,
  mayRead: () => boolean,
) {
  const chat = useChatStore()
  const attention = useAttentionFocusStore()

  async function handleReplyJump(externalMessageId: string) {
    const id = externalMessageId.trim()
    if (!id) return
    const { target } = pane
    const shown = chat.findMessageIdByExternalId(id, target)
    // A known id whose scroll reports failure also falls through to the awaited lookup.
    if (shown && (await scroll.scrollToMessage(shown))) return
    const found = await chat.locateMessageByExternalId(id, target)
    if (found) await scroll.scrollToMessage(found)
  }

  async function showNotice() {
    const message = pane.messages.findLast(
      (each) => each.role === 'assistant' && each.messages.some(isNotifyNotice),
    )
    if (!message) return
    // The message list can be ahead of the DOM that is searched next.
    await nextTick()
    const element = scrollEl.value && findMessageElement(scrollEl.value, message.id)
    const notice = element?.querySelector('[data-slot="notify-notice"]')
    if (!notice) return void scroll.scrollToMessage(message.id)
    scroll.markEscaped()
    notice.scrollIntoView({ block: 'center', behavior: prefersReducedMotion() ? 'instant' : 'smooth' })
  }

  watch(
    () =>
      !!attention.noticeSessionId &&
      attention.noticeSessionId === pane.target.sessionId &&
      mayRead() &&
      pane.messages.length > 0,
    (isWanted) => {
      if (!isWanted) return
      // Clearing the request turns the watched condition false, so it is served once, and a later
      // request for the same session triggers the watcher again.
      attention.noticeSessionId = null
      void showNotice()
    },
    { immediate: true, flush: 'post' },
  )

  return { handleReplyJump }
}
