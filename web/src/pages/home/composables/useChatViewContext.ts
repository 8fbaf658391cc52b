/**
 * The chat that the enclosing pane shows. Several panes stand side by side, so whatever is inside one asks here, and
 * never the window's selection.
 */
import { computed, hasInjectionContext, inject, type InjectionKey, provide, type Ref } from 'vue'
import type { ChatViewTarget } from '@/store/chat/types'
import { useChatStore } from '@/store/chat-list'

const chatViewTargetKey: InjectionKey<Readonly<Ref<ChatViewTarget>>> = Symbol('chat-view-target')

export const provideChatViewTarget = (target: Readonly<Ref<ChatViewTarget>>) =>
  provide(chatViewTargetKey, target)

/** Outside every pane it is what the window has selected. */
export function useChatViewTarget(): Readonly<Ref<ChatViewTarget>> {
  const provided = hasInjectionContext() ? inject(chatViewTargetKey, undefined) : undefined
  if (provided) return provided
  const chat = useChatStore()
  return computed(() => ({
    botId: chat.currentBotId?.trim() ?? '',
    sessionId: chat.sessionId?.trim() || null,
    viewId: 'chat',
  }))
}
