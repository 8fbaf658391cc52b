/*
 * Lets a pane repeat a failed load through the chat store, with separate retry state for the
 * summary and for the first messages. Both go through one helper, which tracks running loads by
 * chat, so a pane that moves to another chat shows that chat's state.
 */
import { computed, proxyRefs, reactive } from 'vue'
import { useChatStore } from '@/store/chat-list'
import { useAgentSessionReset } from './agent/useAgentSessionReset'
import type { ChatPane } from './useChatPane'

/** Loads again what a pane could not load: what the session is, or what was said in it. */
export function useSessionRecovery(pane: ChatPane) {
  const chat = useChatStore()
  const summaries = useRetries(pane, chat.ensureVisibleSessionSummary)
  const transcripts = useRetries(pane, chat.retryInitialSessionLoad)

  return proxyRefs({
    agentReset: useAgentSessionReset(pane),
    retryingSessionSummary: summaries.isRetrying,
    retryActiveSessionSummary: summaries.retry,
    retryingInitialLoad: transcripts.isRetrying,
    retryInitialLoad: () =>
      transcripts.retry().catch((error: unknown) => console.error('Failed to load session messages:', error)),
  })
}

function useRetries(pane: ChatPane, load: (botId: string, sessionId: string) => unknown) {
  const running = reactive(new Set<string>())
  // The separator keeps "a" with "bc" apart from "ab" with "c". Without a bot or session the key
  // is empty and never counts as running.
  const keyOf = ({ botId, sessionId }: ChatPane['target']) =>
    botId && sessionId ? `${botId}\0${sessionId}` : ''

  return {
    isRetrying: computed(() => running.has(keyOf(pane.target))),
    async retry() {
      // Taken before the wait, since the pane may show another chat by the time the load ends.
      const { botId, sessionId } = pane.target
      const key = keyOf(pane.target)
      if (!sessionId || !key || running.has(key)) return
      running.add(key)
      try {
        await load(botId, sessionId)
      } finally {
        running.delete(key)
      }
    },
  }
}
