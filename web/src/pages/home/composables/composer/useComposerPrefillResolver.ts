import { watch } from 'vue'
import type { ComposerPrefillRequest } from '@/store/composer-prefill'

export interface ComposerPrefillResolverDeps {
  pending: () => ComposerPrefillRequest | null
  currentBotId: () => string | null
  dockReady: () => boolean
  activeChatWritable: () => boolean
  openDraftChat: () => void
}

/** Opens a new chat for an offered prompt when the bot's active tab can't take it; once for each request. */
export function useComposerPrefillResolver(deps: ComposerPrefillResolverDeps) {
  let handledId: number | undefined
  watch(
    [deps.pending, deps.currentBotId, deps.dockReady, deps.activeChatWritable],
    ([request, botId, isReady, isWritable]) => {
      if (!request || request.botId !== botId || !isReady || isWritable || request.id === handledId) return
      handledId = request.id
      deps.openDraftChat()
    },
    { immediate: true },
  )
}
