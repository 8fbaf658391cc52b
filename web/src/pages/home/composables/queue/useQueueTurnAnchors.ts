import { watch } from 'vue'
import type { ChatMessage, ChatUserTurn } from '@/store/chat/types'
import { isRuntimeSteerUserTurn } from '@/store/chat-list.normalize'

type Messages = () => readonly ChatMessage[]
type Pin = (anchorId: string) => unknown

/** Pins the newest matching prompt that appears after one that was there already, which is its anchor. */
function watchQueueTurn(messages: Messages, matches: (prompt: ChatUserTurn) => boolean, pin: Pin) {
  const prompts = () => messages().filter((message) => message.role === 'user')
  const seen = new Set(prompts().map(({ id }) => id))
  watch(
    prompts,
    (shown) => {
      const newest = shown.findLastIndex((prompt) => !seen.has(prompt.id) && matches(prompt))
      const anchor = shown[newest - 1]
      const isAfterSeen = !!anchor && seen.has(anchor.id)
      for (const { id } of shown) seen.add(id)
      if (isAfterSeen) pin(anchor.id)
    },
    // The pin has to be armed before the turn is drawn.
    { flush: 'sync' },
  )
}

/** The server doesn't mark a follow-up: it comes as the prompt of a new run, and no window has shown it before. */
const isFollowUp = (prompt: ChatUserTurn) => !!prompt.runtimeRunId && !prompt.runtimeSteer && prompt.isSelf

/** Parks a steer or a follow-up that has become a turn, as a sent message is parked. */
export function useQueueTurnAnchors(messages: Messages, pinAfterSteer: Pin, pinAfterFollowUp: Pin) {
  watchQueueTurn(messages, isRuntimeSteerUserTurn, pinAfterSteer)
  watchQueueTurn(messages, isFollowUp, pinAfterFollowUp)
}
