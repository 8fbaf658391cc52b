import { watch } from 'vue'
import type { ChatMessage } from '@/store/chat/types'
import { isRuntimeSteerUserTurn } from '@/store/chat-list.normalize'

type Messages = () => readonly ChatMessage[]
type Pin = (anchorId: string) => unknown

/** Pins the newest matching turn that was not there before, anchored at the prompt that precedes it. */
function watchQueueTurn(messages: Messages, matches: (message: ChatMessage) => boolean, pin: Pin) {
  const matchingIds = () => messages().flatMap((message) => (matches(message) ? message.id : []))
  const seen = new Set(matchingIds())
  watch(
    matchingIds,
    (ids) => {
      const newest = ids.findLast((id) => !seen.has(id))
      for (const id of ids) seen.add(id)
      if (!newest) return
      const prompts = messages().filter(({ role }) => role === 'user')
      const anchor = prompts[prompts.findIndex(({ id }) => id === newest) - 1]
      if (anchor) pin(anchor.id)
    },
    // The pin has to be armed before the turn is drawn.
    { flush: 'sync' },
  )
}

/** The server doesn't mark a follow-up: it comes as the prompt of a new run. */
const isRunPrompt = (turn: ChatMessage) => turn.role === 'user' && !!turn.runtimeRunId && !turn.runtimeSteer

/** Parks a steer or a follow-up that has become a turn, as a sent message is parked. */
export function useQueueTurnAnchors(messages: Messages, pinAfterSteer: Pin, pinAfterFollowUp: Pin) {
  watchQueueTurn(messages, isRuntimeSteerUserTurn, pinAfterSteer)
  watchQueueTurn(messages, isRunPrompt, pinAfterFollowUp)
}
