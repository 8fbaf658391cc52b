import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { streamBotSessionsActivityEvents } from '@/composables/api/useChat.chat-api'
import { postBotsStream } from '@/composables/api/useBotCreateStream'
import { setupApiClient } from './api-client'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

async function createBot() {
  const { stream } = await postBotsStream({ body: { name: 'mira' } as never })
  for await (const event of stream) expect(event.type).toBe('creating')
}
const followChats = () => streamBotSessionsActivityEvents('mira', new AbortController().signal, () => {})

it.each([
  ['the creation of a bot', createBot, 'failed'],
  ["the news of a bot's chats", followChats, 'ended'],
])('%s gives up a connection that was lost without a word, but no slow one', async (_name, read, end) => {
  let say = (_text: string) => {}
  const body = new ReadableStream<Uint8Array>({
    start: (stream) => void (say = (text) => stream.enqueue(new TextEncoder().encode(text))),
  })
  setupApiClient({ baseUrl: 'http://server.test', fetch: async () => new Response(body) })
  let state = 'open'
  void read().then(
    () => (state = 'ended'),
    () => (state = 'failed'),
  )
  for (const text of [': ping\n\n', 'data: {"type":"creating"}\n\n', ': ping\n\n']) {
    await vi.advanceTimersByTimeAsync(100_000)
    say(text)
  }
  await vi.advanceTimersByTimeAsync(100_000)
  expect(state).toBe('open')
  await vi.advanceTimersByTimeAsync(30_000)
  expect(state).toBe(end)
})
