// @vitest-environment node
import { client } from '@tavro/sdk'
import { expect, it, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import WebSocket from 'ws'
import { startTestServer } from '@dev/server/testing'
import { issueTicket, openSession } from '@dev/server/world/accounts'
import { botIds } from '@dev/server/world/bots'
import { chats } from '@dev/server/world/chats'
import * as chatApi from '@/composables/api/useChat.chat-api'
import * as messageApi from '@/composables/api/useChat.message-api'
import { connectWebSocket } from '@/composables/api/useChat.ws'
import { useRetryingStream } from '@/composables/useRetryingStream'
import { configureRuntime } from '@/lib/api-client'
import { Device } from '@dev/virtual-world/device'
import { createChat } from './assembly'

// Vitest hoists both mocks above the imports, so the chat modules imported by this test already
// get these stubs when they load.
vi.mock('@/store/user', () => ({ useUserStore: () => ({ userInfo: { id: '' } }) }))
vi.mock('@/i18n/catalogs', () => ({ renderI18nMessage: (key: string) => key }))

type Server = Awaited<ReturnType<typeof startTestServer>>

/**
 * Builds a whole chat core with its own selection, device and effect scope on top of the one
 * shared server. Two calls therefore act as two windows of the same person, which meet only
 * through that server.
 */
function openWindow({ url, state, as }: Server) {
  const { user, teamId } = as('elena')
  const selection = {
    currentBotId: ref<string | null>(botIds.atlas),
    sessionId: ref<string | null>(null),
  }
  // No component owns these effects, so the scope collects them and `close` can stop them
  // together.
  const scope = effectScope()
  const chat = scope.run(() =>
    createChat({
      selection,
      api: { ...chatApi, ...messageApi },
      transport: {
        connectWebSocket: (botId, onEvent) =>
          connectWebSocket(botId, onEvent, {
            addTicket: async (address) =>
              `${address}?team_id=${teamId}&ticket=${issueTicket(state, user.id, teamId)}`,
            // Puts the test server in place of whatever stands before `/api` and keeps the rest,
            // ticket included. The cast is needed because the socket of `ws` has another type than
            // the browser's.
            open: (address) =>
              new WebSocket(address.replace(/^.*\/api/, `${url}/api`)) as unknown as globalThis.WebSocket,
          }),
        streamBotSessionsActivityEvents: chatApi.streamBotSessionsActivityEvents,
        useRetryingStream,
      },
      device: new Device().openWindow().device,
      unread: { markRead() {}, markAnswered() {}, remove() {}, takeTitles() {} },
      workdirs: { sessionWorkdirIdFor: () => '', workingWorkdirFor: () => undefined },
      onAuthSessionCleared: () => () => {},
      showError() {},
      reportApiError() {},
    }),
  )!
  // Gives one entry per turn, read afresh at each call so that it can be polled. Blocks that are
  // not text count as nothing.
  const words = () =>
    chat.messages.value.map((turn) =>
      turn.role === 'assistant'
        ? turn.messages.map((block) => (block.type === 'text' ? block.content : '')).join('')
        : turn.role === 'user' && turn.text,
    )
  const show = (sessionId: string | null) =>
    chat.bindChatView('chat', { botId: botIds.atlas, sessionId, viewId: 'chat' })
  show(null)
  return { chat, selection, words, show, close: () => scope.stop() }
}

it('ends on the same words in two windows when the server goes down in mid-reply', async () => {
  // Node has no `document`, so this one stands in: it takes event listeners and reports a page
  // that is on screen.
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  for (const method of ['error', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  const server = await startTestServer()
  const { user, teamId } = server.as('elena')
  configureRuntime({ publicOrigin: server.url })
  client.setConfig({
    baseUrl: `${server.url}/api/tavro`,
    headers: { Cookie: `tavro_session=${openSession(server.state, user.id)}`, 'X-Team-ID': teamId },
  })
  const [writer, reader] = [openWindow(server), openWindow(server)]
  const patient = { timeout: 10_000 }

  // Not awaited yet: the reply has to be still running when the server restarts, and the promise
  // is checked after that.
  const sent = writer.chat.sendMessage('long 6000 100')
  const sessionId = await vi.waitUntil(() => writer.selection.sessionId.value, patient)
  await reader.chat.selectSession(sessionId)
  reader.show(sessionId)
  // Entry 1 is the reply. Before it exists, `String(undefined)` has 9 characters, far from 500, so
  // the restart waits until both windows are well into the text.
  await vi.waitUntil(() => [writer, reader].every(({ words }) => String(words()[1]).length > 500), patient)
  await server.control({ do: 'restart' })

  expect(await sent).toMatchObject({ ok: false, stage: 'stream' })
  // Looks up the chat anew at each call, since the server's state may change between polls. It
  // gives false as long as the second turn has no text as its first block.
  const stored = () => {
    const [, reply] = chats(server.state).get(sessionId)!.turns
    const block = reply?.messages?.[0]
    return block?.type === 'text' && block.content
  }
  // The windows catch up in their own time, so the expectations are repeated until they hold or 10
  // seconds have passed.
  await vi.waitFor(() => {
    for (const { chat, words } of [writer, reader]) {
      expect(words()).toEqual(['long 6000 100', stored()])
      expect(chat.isChatViewStreaming()).toBe(false)
    }
  }, patient)

  // And the chat goes on.
  expect(await reader.chat.sendMessage('hello')).toMatchObject({ ok: true })
  expect(reader.words()).toEqual(['long 6000 100', stored(), 'hello', expect.stringMatching(/./)])
  // The writer did not send this message, so it has to learn of both new turns from the server.
  await vi.waitFor(() => expect(writer.words()).toEqual(reader.words()), patient)

  for (const { close } of [writer, reader]) close()
  await server.close()
}, 40_000)
