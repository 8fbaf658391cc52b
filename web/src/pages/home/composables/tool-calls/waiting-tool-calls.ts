import { computed, type ComputedRef } from 'vue'
import type { ChatAssistantTurn, ToolCallBlock } from '@/store/chat/types'

/** The user may approve or reject the call now. */
export const waitsForApproval = ({ approval }: ToolCallBlock) =>
  !!approval?.approval_id && approval.status === 'pending' && approval.can_approve !== false

export const waitsForAnswer = ({ userInput }: ToolCallBlock) =>
  !!userInput?.user_input_id && userInput.status === 'pending' && userInput.can_respond !== false

const NONE: readonly ToolCallBlock[] = []
const found = new WeakMap<ChatAssistantTurn, ComputedRef<readonly ToolCallBlock[]>>()

/**
 * The tool calls of a reply that wait for the user. They are cached for each reply, so that a growing reply doesn't
 * cause a search of the whole transcript.
 */
export function waitingToolCalls(turn: ChatAssistantTurn): readonly ToolCallBlock[] {
  let calls = found.get(turn)
  if (!calls) {
    calls = computed((before = NONE) => {
      const now = turn.messages.filter(
        (block): block is ToolCallBlock =>
          block.type === 'tool' && (waitsForApproval(block) || waitsForAnswer(block)),
      )
      const isSame = now.length === before.length && now.every((block, index) => block === before[index])
      return isSame ? before : now
    })
    found.set(turn, calls)
  }
  return calls.value
}
