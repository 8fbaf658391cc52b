import { effectScope, onWatcherCleanup, ref, watch } from 'vue'
import { useReturnedInputs } from '@/pages/home/composables/composer/useReturnedInputs'
import type { ChatViewTarget } from '@/store/chat/types'
import type { ChatWindow } from './window'

/** A text that a composer or an editor shows again. */
export interface Receipt {
  text: string
  /** The chat that it showed then; empty for a new one. */
  sessionId: string
  error: string
}

/** Gives each tab of the selected bot a composer that takes returned texts as the page's own does. */
export function openComposers(window: ChatWindow) {
  const receipts: Receipt[] = []
  /** The text that each composer held when another one came back. */
  const texts: string[] = []

  function openComposer(botId: string, viewId: string) {
    const scope = `${botId}:${viewId}`
    const text = ref('')
    const target = (): ChatViewTarget => window.targetOf(viewId)
    useReturnedInputs({
      chat: window.chat,
      target,
      scope: () => scope,
      isShown: () => window.selection.currentBotId.value === botId && window.tabs.value.includes(viewId),
      attention: () => window.target.viewId === viewId,
      text,
      onReturned(inputs) {
        texts.push(text.value)
        for (const { restoreInput, error } of inputs) {
          if (!text.value.split('\n\n').includes(restoreInput)) continue
          receipts.push({ text: restoreInput, sessionId: target().sessionId ?? '', error })
        }
      },
    })
  }

  window.scope.run(() =>
    watch(
      [window.selection.currentBotId, window.tabs],
      ([botId, tabs]) => {
        const panes = effectScope(true)
        onWatcherCleanup(() => panes.stop())
        for (const viewId of tabs) if (botId) panes.run(() => openComposer(botId, viewId))
      },
      { immediate: true },
    ),
  )
  return { receipts, texts }
}
