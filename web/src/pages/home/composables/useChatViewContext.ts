/**
 * The chat that the enclosing pane shows. Several panes stand side by side, so whatever is inside one asks here, and
 * never the window's selection.
 */
import { computed, hasInjectionContext, inject, type InjectionKey, provide, type Ref } from 'vue'
import type { ChatViewTarget } from '@/store/chat/types'
import { useChatStore } from '@/store/chat-list'

/** Sends a prompt on the user's behalf, and completes when its run has ended. */
export type ChatInlinePromptSender = (prompt: string) => Promise<void>

const chatViewTargetKey: InjectionKey<Readonly<Ref<ChatViewTarget>>> = Symbol('chat-view-target')
const promptSenderKey: InjectionKey<ChatInlinePromptSender> = Symbol('chat-inline-prompt-sender')
const promptReadyKey: InjectionKey<Readonly<Ref<boolean>>> = Symbol('chat-inline-prompt-ready')

const providedBy = <Value>(key: InjectionKey<Value>) =>
  hasInjectionContext() ? inject(key, undefined) : undefined

export const provideChatViewTarget = (target: Readonly<Ref<ChatViewTarget>>) =>
  provide(chatViewTargetKey, target)

/** The chat of the enclosing pane; outside every pane, the one that the window has selected. */
export function useChatViewTarget(): Readonly<Ref<ChatViewTarget>> {
  const provided = providedBy(chatViewTargetKey)
  if (provided) return provided
  const chat = useChatStore()
  return computed(() => ({
    botId: chat.currentBotId?.trim() ?? '',
    sessionId: chat.sessionId?.trim() || null,
    viewId: 'chat',
  }))
}

export const provideChatInlinePromptReady = (ready: Readonly<Ref<boolean>>) => provide(promptReadyKey, ready)

/** Whether a widget's prompt would be sent now. */
export function useChatInlinePromptReady(): Readonly<Ref<boolean>> {
  const provided = providedBy(promptReadyKey)
  if (provided) return provided
  const chat = useChatStore()
  const target = useChatViewTarget()
  return computed(
    () =>
      target.value.botId !== '' &&
      !chat.isChatViewStreaming(target.value) &&
      !chat.isChatViewStopping(target.value) &&
      !chat.chatReadOnlyFor(target.value),
  )
}

/** The prompt as it is sent; empty for one that is not. A widget must not run slash commands in the user's name. */
export function inlinePromptText(prompt: string): string {
  const text = prompt.trim()
  return text.startsWith('/') ? '' : text
}

export const provideChatInlinePromptSender = (sender: ChatInlinePromptSender) =>
  provide(promptSenderKey, sender)

export function useChatInlinePromptSender(): ChatInlinePromptSender {
  const provided = providedBy(promptSenderKey)
  if (provided) return provided
  const chat = useChatStore()
  const target = useChatViewTarget()
  const isReady = useChatInlinePromptReady()
  return async (prompt) => {
    const text = inlinePromptText(prompt)
    if (!text || !isReady.value) return
    await chat.sendMessage(text, undefined, { target: target.value, restoreDraftOnFailure: false })
  }
}
