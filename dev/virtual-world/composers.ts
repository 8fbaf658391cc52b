import { effectScope, onWatcherCleanup, watch } from 'vue'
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

  function openComposer(botId: string, viewId: string) {
    const scope = `${botId}:${viewId}`
    const target = (): ChatViewTarget => window.targetOf(viewId)
    useReturnedInputs({
      chat: window.chat,
      target,
      scope: () => scope,
      isShown: () => window.selection.currentBotId.value === botId && window.tabs.value.includes(viewId),
      attention: () => window.target.viewId === viewId,
      takeBack({ restoreInput, error }) {
        if (restoreInput) receipts.push({ text: restoreInput, sessionId: target().sessionId ?? '', error })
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
  return { receipts }
}
