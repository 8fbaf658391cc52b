/*
 * Drives a connection with a fake socket and fake timers, from the minted session to the retries
 * and the idle hold. `view` starts an acquisition without waiting for it, so a test can step in
 * before the session is there. `pass` then lets promises and timers run, and `fire` plays the
 * server on the newest socket.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRuntime, currentTeamId } from '@/lib/api-client'
import { pass } from '@/utils/time.fixtures'
import { RuntimeDisplayConnection } from './useRuntimeDisplayConnection'

let sockets: FakeSocket[]

class FakeSocket extends EventTarget {
  close = vi.fn()
  constructor(
    readonly url: string,
    readonly protocols: string[],
  ) {
    super()
    sockets.push(this)
  }
}

const fire = (type: string) => sockets.at(-1)!.dispatchEvent(new Event(type))

function view() {
  // In plain base64 this token's bytes give `w78/Pz8+Pj4=`, so the test fails unless the URL-safe
  // alphabet is used and the padding left off.
  const mint = vi.fn(async () => ({ session_id: 's1', token: 'ÿ???>>>' }))
  const link = new RuntimeDisplayConnection('mira', {
    fetchDisplaySession: mint,
    fetchWsTicket: async () => 'once',
    origin: 'https://tavro.test',
  })
  link.addRef()
  void link.acquireConnection()
  return { link, mint }
}

beforeEach(() => {
  sockets = []
  vi.useFakeTimers()
  vi.stubGlobal('WebSocket', FakeSocket)
})
afterEach(() => vi.useRealTimers())

it.each([
  ['ticket', '?ticket=once'],
  ['cookie', '?team_id=northwind'],
] as const)('opens the gateway in %s mode with the token as its subprotocol', async (wsAuthMode, query) => {
  configureRuntime({ wsAuthMode })
  currentTeamId.value = 'northwind'
  view()
  await pass()
  expect(sockets).toMatchObject([
    {
      url: `wss://tavro.test/api/runtime-gateway/v1/display/s1${query}`,
      protocols: [`tavro-runtime-token.${Buffer.from('ÿ???>>>').toString('base64url')}`],
    },
  ])
})

it('retries a closed socket with growing delays, which start over once one opens', async () => {
  const { mint } = view()
  await pass()
  // Doubling would make the sixth delay 32 s, but it is capped at 30. The `open` before the
  // seventh close resets the count, so that one waits 1 s again.
  for (const [index, seconds] of [1, 2, 4, 8, 16, 30, 1].entries()) {
    if (index === 6) fire('open')
    fire('close')
    await pass(seconds * 1000 - 1)
    expect(mint).toHaveBeenCalledTimes(index + 1)
    await pass(1)
    expect(sockets).toHaveLength(index + 2)
  }
})

it.each([
  ['goes on through an outage', new TypeError('Failed to fetch'), 2],
  ['stops at a refusal', { status: 403 }, 1],
])('%s while it retries', async (_name, failure, opened) => {
  const { mint } = view()
  await pass()
  mint.mockRejectedValueOnce(failure)
  fire('close')
  // The first retry fails after 1 s. An outage earns another 2 s later, which opens the second
  // socket; a refusal earns none.
  await pass(100_000)
  expect(sockets).toHaveLength(opened)
})

it('opens nothing for a pane that was hidden while its session was minted', async () => {
  const { link } = view()
  // The status is still `connecting`, so this disconnects at once, and the abort stops the
  // acquisition before it builds a socket.
  link.removeRef()
  await pass()
  expect([sockets, link.status.value]).toEqual([[], 'disconnected'])
})

it('holds the socket of a hidden pane for thirty seconds, and then leaves no timer', async () => {
  const { link } = view()
  await pass()
  fire('open')
  link.removeRef()
  await pass(29_000)
  link.addRef()
  expect(await link.acquireConnection()).toBe(true)
  await pass(60_000)
  expect(sockets[0]!.close).not.toHaveBeenCalled()
  link.removeRef()
  await pass(30_000)
  // The listeners went with the abort, so this event schedules no retry.
  fire('close')
  expect([sockets.length, sockets[0]!.close.mock.calls.length, vi.getTimerCount()]).toEqual([1, 1, 0])
})
