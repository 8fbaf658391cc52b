import { expect, it } from 'vitest'
import type { ChatMessage } from '@/store/chat/types'
import { groupMessageTurns } from './message-turns'

const message = (id: string, role: ChatMessage['role']) => ({ id, role }) as ChatMessage
const [asked, answered, task, askedMore, answeredMore] = [
  message('p1', 'user'),
  message('r1', 'assistant'),
  message('s1', 'system'),
  message('p2', 'user'),
  message('r2', 'assistant'),
] as const

it('puts a message together with everything until the next one', () => {
  const turns = groupMessageTurns([task, asked, answered, askedMore, answeredMore])
  expect(turns.map(({ id, messages }) => [id, messages.length])).toEqual([
    ['s1', 1],
    ['p1', 2],
    ['p2', 2],
  ])
})

it('keeps the turns that did not change, so that a growing chat draws only its end', () => {
  const before = groupMessageTurns([asked, answered, askedMore])
  const after = groupMessageTurns([task, asked, answered, askedMore, answeredMore], before)
  expect(after[1]).toBe(before[0])
  expect(after[2]).not.toBe(before[1])
  const replaced = groupMessageTurns([asked, { ...answered } as ChatMessage], before)
  expect(replaced[0]).not.toBe(before[0])
})

it('leaves a reply alone whose question arrives with older messages', () => {
  const before = groupMessageTurns([answered, askedMore, answeredMore])
  const after = groupMessageTurns([asked, answered, askedMore, answeredMore], before)
  expect(after.slice(1)).toEqual(before)
  expect(after[1]).toBe(before[0])
})
