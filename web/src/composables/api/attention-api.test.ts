// @vitest-environment node
import { client } from '@tavro/sdk'
import { createPinia, setActivePinia } from 'pinia'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer } from '@dev/server/testing'
import { openSession } from '@dev/server/world/accounts'
import { botIds } from '@dev/server/world/bots'
import { chats } from '@dev/server/world/chats'
import { useUnreadStore } from '@/store/unread'
import { streamUserAttentionEvents } from './attention-api'

let server: Awaited<ReturnType<typeof startTestServer>>
const STREAM = '/api/tavro/users/me/attention/events'

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())
// Every test starts from fresh data. The session is opened after the reseed, in the state which
// that leaves behind.
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await server.control({ do: 'reseed' })
  const { user, teamId } = server.as('elena')
  client.setConfig({
    baseUrl: `${server.url}/api/tavro`,
    headers: { Cookie: `tavro_session=${openSession(server.state, user.id)}`, 'X-Team-ID': teamId },
  })
})

it('fails when refused, so that the next try waits longer', async () => {
  await server.control({ do: 'fail', call: `GET ${STREAM}`, status: 503 })
  await expect(streamUserAttentionEvents(new AbortController().signal, () => {})).rejects.toMatchObject({
    status: 503,
  })
})

it('breaks off a connection on which the server fell silent', async () => {
  // The interval and the clock are faked together, so one jump moves both. `setTimeout` stays
  // real.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  let isOpen = false
  const ended = streamUserAttentionEvents(new AbortController().signal, () => (isOpen = true))
  await vi.waitFor(() => expect(isOpen).toBe(true))
  vi.advanceTimersByTime(130_000)
  // The silent stream has to end by resolving, unlike the refused one above, which rejects.
  await ended
  vi.useRealTimers()
})

it('finds its way back to a restarted server, and to what happened meanwhile', async () => {
  setActivePinia(createPinia())
  // The node environment has no `window`; a bare event target is enough for listeners.
  vi.stubGlobal('window', new EventTarget())
  const store = useUnreadStore()
  const heard: string[] = []
  store.onAttention(({ title }) => heard.push(title))
  const { user } = server.as('elena')
  // Three titles of the user's own sessions with one bot: for before, during and after the break.
  const [before, during, after] = [...chats(server.state).values()]
    .map(({ record }) => record)
    .filter((record) => record.bot_id === botIds.atlas && record.created_by_user_id === user.id)
    .map(({ title }) => title)
  const raise = (session = '') => server.control({ do: 'attention', session })

  store.start()
  // Waits for the first load, so that the next event arrives on a running store.
  await vi.waitFor(() => expect(store.total).toBeGreaterThan(0))
  await raise(before)
  await vi.waitFor(() => expect(heard).toEqual([before]))

  // Set before the connection is dropped, so that the first attempt to reconnect is refused as
  // well.
  await server.control({ do: 'fail', call: `GET ${STREAM}`, status: 502 })
  await server.control({ do: 'drop', path: STREAM })
  await raise(during)
  // Raised while no stream was open, this one shows up in the inbox. The longer limit leaves time
  // for the retry after the 502.
  await vi.waitFor(() => expect(store.inbox[0]?.title).toBe(during), 4000)
  await raise(after)
  // The missed session was not announced: listeners hear the events before and after the break.
  await vi.waitFor(() => expect(heard).toEqual([before, after]))
  expect(store.inbox.filter(({ title }) => title === during)).toHaveLength(1)
  store.stop()
  vi.unstubAllGlobals()
})
