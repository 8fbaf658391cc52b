import type { ChatMessage, ToolApprovalState, UserInputState } from '@/store/chat/types'
import { waitingToolCalls, waitsForAnswer } from '../composables/tool-calls/waiting-tool-calls'

/** A decision that a bot waits for before it goes on. */
export type PendingChatDecision =
  { kind: 'user_input'; userInput: UserInputState } | { kind: 'tool_approval'; approval: ToolApprovalState }

/** The newest decision that waits for the user, if any. */
export function findLatestPendingChatDecision(
  messages: readonly ChatMessage[],
): PendingChatDecision | undefined {
  for (let index = messages.length - 1; index >= 0; index--) {
    const message = messages[index]!
    const call = message.role === 'assistant' ? waitingToolCalls(message).at(-1) : undefined
    if (!call) continue
    return waitsForAnswer(call)
      ? { kind: 'user_input', userInput: call.userInput! }
      : { kind: 'tool_approval', approval: call.approval! }
  }
  return undefined
}
