import { defineStore } from 'pinia'
import { onScopeDispose, shallowRef } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'

export type ComposerPrefillOutcome = 'applied' | 'cancelled'

export interface ComposerPrefillRequest {
  id: number
  botId: string
  text: string
  /** Tells the requester the outcome; only the first call counts. */
  settle: (outcome: ComposerPrefillOutcome) => void
}

/** Holds the prompt that is to go into a bot's composer. The newest request wins. */
export const useComposerPrefillStore = defineStore('composer-prefill', () => {
  const pending = shallowRef<ComposerPrefillRequest | null>(null)
  let lastId = 0

  function clear() {
    pending.value?.settle('cancelled')
    pending.value = null
  }

  function request(botId: string, text: string): Promise<ComposerPrefillOutcome> {
    clear()
    lastId += 1
    return new Promise((settle) => {
      pending.value = { id: lastId, botId, text, settle }
    })
  }

  /** Returns the bot's request, which the caller has to settle. */
  function take(botId: string): ComposerPrefillRequest | undefined {
    const waiting = pending.value
    if (waiting?.botId !== botId) return undefined
    pending.value = null
    return waiting
  }

  onScopeDispose(onAuthSessionCleared(clear))
  return { pending, request, take, clear }
})
