/*
 * Derives the approval queue from a chat's messages: assistant turns are flattened into waiting
 * tool calls, narrowed to approvals and reshaped for display. Nothing is stored, so an item leaves
 * the queue once its block stops passing the filter.
 */
import { computed } from 'vue'
import { isRecord } from '@/utils/records'
import type { ChatMessage, ToolApprovalState, ToolCallBlock } from '@/store/chat/types'
import { waitingToolCalls, waitsForApproval } from '../tool-calls/waiting-tool-calls'

export interface PendingApprovalItem {
  id: string
  approval: ToolApprovalState
  toolCallId: string
  toolName: string
  input?: Record<string, unknown>
  executionLocation?: ToolCallBlock['execution_location']
  block: ToolCallBlock
}

/** The tool calls that wait for the user's approval, oldest first. */
export function usePendingApprovals(messages: () => readonly ChatMessage[]) {
  // Flattening and filtering keep the order of the messages, so they must come in oldest first.
  // The filter has to run before the mapping, which reads `approval` without a check.
  const items = computed<PendingApprovalItem[]>(() =>
    messages()
      .flatMap((message) => (message.role === 'assistant' ? waitingToolCalls(message) : []))
      .filter(waitsForApproval)
      .map((block) => ({
        id: block.approval!.approval_id,
        approval: block.approval!,
        toolCallId: block.toolCallId ?? '',
        toolName: block.toolName ?? '',
        input: isRecord(block.input) ? block.input : undefined,
        executionLocation: block.execution_location,
        block,
      })),
  )
  return { items }
}
