import { expect, it } from 'vitest'
import { reasoning, text } from '@/store/chat/chat.fixtures'
import type { UIMessage } from '@/store/chat/types'
import { toolCall } from '../../components/chat-view.fixtures'
import { messageRenderNodes } from './message-render-nodes'

const call = (id: number, name = 'read', result: unknown = null) => toolCall(name, { id, result })
const keys = (blocks: UIMessage[]) =>
  messageRenderNodes(blocks).map((node) =>
    node.kind === 'process' ? `${node.key}x${node.items.length}@${node.lastIndex}` : node.key,
  )

it.each<[what: string, blocks: UIMessage[], keys: string[]]>([
  [
    'hidden blocks within a run',
    [call(1), text(2, ''), { id: 3, type: 'status' }, reasoning(4), call(5)],
    ['p1x3@4'],
  ],
  ['a text between two calls', [call(1), text(2), call(3)], ['p1x1@0', 'btext-2', 'p3x1@2']],
  [
    'an answered question',
    [call(1), call(2, 'ask_user', { structured_content: { status: 'submitted' } }), call(3)],
    ['p1x1@0', 'a2', 'p3x1@2'],
  ],
  ['an open question', [call(1), call(2, 'ask_user')], ['p1x2@1']],
  ['a notice that arrived', [call(1, 'notify_user', { status: 'already_notified' })], ['n1']],
  ['a notice on its way', [call(1, 'notify_user', { status: 'queued' })], ['p1x1@0']],
  [
    'blocks without content',
    [
      { id: 1, type: 'error' },
      { id: 2, type: 'attachments', attachments: [] },
      { id: 3, type: 'error', code: 'x' },
    ],
    ['berror-3'],
  ],
])('lays out %s', (_, blocks, expected) => {
  expect(keys(blocks)).toEqual(expected)
})

it('keeps what has not changed', () => {
  const blocks = [call(1), reasoning(2), text(3), call(4)]
  const before = messageRenderNodes(blocks)
  const after = messageRenderNodes([...blocks.slice(0, 3), call(4), reasoning(5)], before)
  expect(after.map((node, index) => node === before[index])).toEqual([true, true, false])
})
