import type { SessionQueues } from '@tavro/sdk'
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope, ref, shallowRef } from 'vue'
import * as api from '@/composables/api/useChat.chat-api'
import type { ChatMessage, QueueItem } from '@/store/chat/types'
import { useQueueTurnAnchors } from './useQueueTurnAnchors'
import { useSessionFollowUpQueue } from './useSessionFollowUpQueue'

vi.mock('@/composables/api/useChat.chat-api', async (original) => ({
  ...(await original<object>()),
  fetchSessionQueues: vi.fn(),
  updateFollowUpQueueItem: vi.fn(),
  deleteFollowUpQueueItem: vi.fn(),
  promoteFollowUpQueueItemToSteer: vi.fn(),
  reorderFollowUpQueue: vi.fn(),
}))

const listOf = (...ids: string[]) => ids.map((id) => ({ item_id: id, text: id }) as QueueItem)

const sessionId = ref('')
const isStreaming = ref(false)
let scope: EffectScope
let queue: ReturnType<typeof useSessionFollowUpQueue>
const texts = () => queue.items.value.map(({ text }) => text)

beforeEach(async () => {
  vi.resetAllMocks()
  vi.mocked(api.fetchSessionQueues).mockImplementation(async (_, session) =>
    session === 'busy'
      ? { steer: listOf('steer'), follow_up: listOf('first', 'second'), steer_supported: true }
      : { steer: [], follow_up: [], steer_supported: false },
  )
  sessionId.value = 'busy'
  isStreaming.value = false
  scope = effectScope()
  queue = scope.run(() => useSessionFollowUpQueue('bot', sessionId, () => isStreaming.value))!
  await flushPromises()
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

it.each([
  ['above a steer', 2, 0, 'second', 'first'],
  ['to the end', 1, 2, 'first', ''],
])('moves a follow-up that is dropped %s within its own queue', async (_, from, to, moved, before) => {
  vi.mocked(api.reorderFollowUpQueue).mockResolvedValue(listOf('second', 'first'))
  await queue.reorder(from, to)
  expect(api.reorderFollowUpQueue).toHaveBeenCalledWith('bot', 'busy', moved, before)
  expect(texts()).toEqual(['steer', 'second', 'first'])
})

it("shows the server's text again after a refused or emptied edit", async () => {
  vi.mocked(api.updateFollowUpQueueItem).mockRejectedValue(new Error('refused'))
  const item = queue.items.value[1]!
  await expect(queue.update({ ...item, text: 'changed' })).rejects.toThrow('refused')
  await queue.update({ ...item, text: ' ' })
  expect(api.updateFollowUpQueueItem).toHaveBeenCalledTimes(1)
  expect([texts(), queue.busy.size]).toEqual([['steer', 'first', 'second'], 0])
})

it('says that a text could not be removed because it was sent', async () => {
  const refusal = { status: 409 }
  vi.mocked(api.deleteFollowUpQueueItem).mockRejectedValue(refusal)
  vi.mocked(api.fetchSessionQueues).mockResolvedValue({})
  await expect(queue.remove(queue.items.value[1]!)).rejects.toBe(refusal)
})

it('drops the failure of a write once another session is shown', async () => {
  vi.mocked(api.updateFollowUpQueueItem).mockRejectedValue(new Error('refused'))
  const written = queue.update({ ...queue.items.value[1]!, text: 'changed' })
  sessionId.value = 'other'
  expect(texts()).toEqual([])
  await expect(written).resolves.toBeUndefined()
})

it('reads the list every ten seconds, only while a reply runs', async () => {
  vi.useFakeTimers()
  for (const [streaming, reads] of [
    [false, 1],
    [true, 3],
    [false, 3],
  ] as const) {
    isStreaming.value = streaming
    await vi.advanceTimersByTimeAsync(25_000)
    expect(api.fetchSessionQueues).toHaveBeenCalledTimes(reads)
  }
})

it('replaces its rows, which ends a drag, only when the list has changed', async () => {
  const rows = queue.items.value
  await queue.refresh()
  expect(queue.items.value).toBe(rows)
  vi.mocked(api.reorderFollowUpQueue).mockResolvedValue(listOf('second', 'first'))
  const move = queue.reorder(1, 2)
  const moved = queue.items.value
  await move
  expect(queue.items.value).toBe(moved)
  vi.mocked(api.fetchSessionQueues).mockResolvedValue({ steer: [], follow_up: listOf('first') })
  await queue.refresh()
  expect(texts()).toEqual(['first'])
})

it('does not bring a removed text back with a read that began before', async () => {
  let answer = (_queues: SessionQueues) => {}
  vi.mocked(api.fetchSessionQueues)
    .mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
    .mockResolvedValue({ follow_up: listOf('second') })
  const read = queue.refresh()
  await queue.remove(queue.items.value[1]!)
  answer({ follow_up: listOf('first', 'second') })
  await read
  expect(texts()).toEqual(['second'])
})

it('reads again after a failed read, although it has nothing to show', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  sessionId.value = 'other'
  isStreaming.value = true
  vi.mocked(api.fetchSessionQueues).mockRejectedValueOnce(new Error('down'))
  sessionId.value = 'busy'
  await vi.advanceTimersByTimeAsync(0)
  expect(texts()).toEqual([])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(texts()).toEqual(['steer', 'first', 'second'])
})

it.each(['steer', 'follow-up'])('parks a new %s behind the prompt before it, once', (kind) => {
  const marks = kind === 'steer' ? { runtimeSteer: true } : { runtimeRunId: 'run' }
  const prompt = (id: string, more = {}) => ({ id, role: 'user', isSelf: true, ...more }) as ChatMessage
  const messages = shallowRef<ChatMessage[]>([])
  const pin = vi.fn()
  scope.run(() => useQueueTurnAnchors(() => messages.value, pin, pin))
  // A chat that opens while one of them is answered.
  const opened = [prompt('asked'), prompt('old', marks)]
  messages.value = opened
  messages.value = [...opened, prompt('new', marks)]
  messages.value = [...messages.value]
  expect(pin.mock.calls).toEqual([['old']])
})
