import { expect, it } from 'vitest'
import type { ChatMessage } from '@/store/chat/types'
import { nearestIndex, railSegments } from './rail-segments'

it('has a tick for what the person wrote, on one line', () => {
  const messages = [
    { id: 'a', role: 'user', text: ' two\n\n lines ' },
    { id: 'b', role: 'assistant' },
    { id: 'c', role: 'user', text: ' \n' },
  ] as ChatMessage[]
  expect(railSegments(messages)).toEqual([{ id: 'a', preview: 'two lines' }])
})

it.each([
  [-50, 0],
  [50, 0],
  [51, 1],
  [399, 2],
  [401, 3],
  [9000, 4],
])('takes the message nearest to %i', (anchor, index) => {
  const tops = [0, 100, 300, 500, 900]
  expect(nearestIndex(tops.length, (each) => tops[each]!, anchor)).toBe(index)
})
