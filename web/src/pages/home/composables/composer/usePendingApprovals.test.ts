/*
 * Checks the approval queue and the search for the newest pending decision on hand-built assistant
 * turns. Small builders nest for this: one makes a tool block, two add a pending approval or
 * question to it, and the last wraps blocks in a turn. Blocks and turns draw their ids from one
 * shared counter.
 */
import { expect, it } from 'vitest'
import { computed, reactive, shallowReactive } from 'vue'
import type { ChatAssistantTurn, ChatMessage, ToolCallBlock } from '@/store/chat/types'
import { findLatestPendingChatDecision } from '../../components/chat-pending-decision'
import { usePendingApprovals } from './usePendingApprovals'

let calls = 0
const tool = (fields: Partial<ToolCallBlock>) =>
  ({ id: ++calls, type: 'tool', name: 'exec', toolName: 'exec', ...fields }) as ToolCallBlock
const approval = (approval_id: string, fields = {}) =>
  tool({ approval: { approval_id, status: 'pending', ...fields } })
const question = (user_input_id: string, fields = {}) =>
  tool({ userInput: { user_input_id, status: 'pending', ...fields } })
/**
 * Shallow, so a new `messages` array is noticed but a change inside a block is not.
 */
const reply = (...messages: ToolCallBlock[]) =>
  shallowReactive({ id: String(++calls), role: 'assistant', messages }) as unknown as ChatAssistantTurn

it('queues what waits for this person, oldest first', () => {
  const turns = [
    reply(approval('a'), approval('done', { status: 'approved' }), approval('b')),
    reply(approval('theirs', { can_approve: false }), approval(''), approval('c')),
  ]
  expect(usePendingApprovals(() => turns).items.value.map(({ id }) => id)).toEqual(['a', 'b', 'c'])
})

it('finds the newest decision, and sees it made', () => {
  const last = reply(question('q'))
  const turns: ChatMessage[] = reactive([reply(approval('a')), last])
  const latest = computed(() => findLatestPendingChatDecision(turns))
  expect(latest.value).toMatchObject({ kind: 'user_input', userInput: { user_input_id: 'q' } })
  // The array is replaced as a whole to trigger the computed value, which then falls back from the
  // submitted question to the older approval.
  last.messages = [question('q', { status: 'submitted' })]
  expect(latest.value).toMatchObject({ kind: 'tool_approval', approval: { approval_id: 'a' } })
})
