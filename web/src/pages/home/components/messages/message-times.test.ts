import { beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { text } from '@/store/chat/chat.fixtures'
import type { ChatMessage } from '@/store/chat/types'
import { mountInChat } from '../chat-view.fixtures'
import MessageItem from './message-item.vue'

const MINUTE = 60_000

// The clock that turns "Today" into "Yesterday" starts with its module.
vi.hoisted(() => void vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] }))
beforeEach(() => void vi.setSystemTime(new Date(2024, 4, 15, 23, 59)))

async function show(message: object) {
  const turn = { id: 'a', turnId: 't', streaming: false, ...message } as ChatMessage
  const item = mountInChat(MessageItem, {
    props: { message: turn, inlineActions: true, isLastMessage: true },
  })
  await nextTick()
  return item
}

it('calls a reply of the evening "Yesterday" after midnight', async () => {
  const timestamp = new Date(2024, 4, 15, 22, 11).toISOString()
  const item = await show({ role: 'assistant', timestamp, messages: [text(1)] })
  expect(item.text()).toContain('Today 10:11')
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(item.text()).toContain('Yesterday 10:11')
  item.unmount()
})

it('says how long ago work in the background ended, also later', async () => {
  const timestamp = new Date(2024, 4, 15, 23, 57).toISOString()
  const backgroundTask = { taskId: 'task', status: 'completed', stalled: false }
  const item = await show({ role: 'system', kind: 'background_task', timestamp, backgroundTask })
  expect(item.get('time').text()).toBe('2 minutes ago')
  await vi.advanceTimersByTimeAsync(3 * MINUTE)
  expect(item.get('time').text()).toBe('5 minutes ago')
  item.unmount()
})
