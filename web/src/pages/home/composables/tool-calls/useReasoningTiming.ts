import { type Ref, watch } from 'vue'
import type { ChatAssistantTurn } from '@/store/chat/types'
import { lastOutputIndex } from '../messages/message-render-nodes'
import { abandonReasoning, finalizeReasoning, markReasoningSeen } from './reasoning-timing'

/** Measures how long a bot thinks while its reply is watched, from the first sight of a thought to what follows it. */
export function useReasoningTiming(turn: Readonly<Ref<ChatAssistantTurn>>) {
  const outputOf = ({ id, messages }: ChatAssistantTurn) =>
    [
      id,
      ...messages.filter(({ type }) => type !== 'status').map(({ type, id: block }) => type + block),
    ].join()

  // Runs before the blocks are drawn, since they read what is measured here.
  watch(
    () => turn.value.streaming && outputOf(turn.value),
    (isStreaming, before) => {
      const { id, messages } = turn.value
      // When the turn comes back on screen, nobody knows when a thought has ended meanwhile.
      const end = before === undefined ? abandonReasoning : finalizeReasoning
      const last = lastOutputIndex(messages)
      messages.forEach((block, index) => {
        if (block.type !== 'reasoning') return
        if (isStreaming) markReasoningSeen(id, block)
        if (!isStreaming || index < last) end(id, block)
      })
    },
    { immediate: true },
  )
}
