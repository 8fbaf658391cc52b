/*
 * Drives the browser session through a fake server and a fake clock, and reads the order of
 * requests as the proof of what it did. `setUp` queues the answers to POST requests and runs the
 * session in an effect scope, whose stop stands for the closing of the pane. Time passes only when
 * a test lets it, so renewals can be checked to the millisecond.
 */
import { client } from '@tavro/sdk'
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { i18nReady } from '@/i18n'
import { setupApiClient } from '@/lib/api-client'
import { pass } from '@/utils/time.fixtures'
import { useBrowserSession } from './useBrowserSession'

type Answer = object | number

/** How far the server's clock is ahead of this computer's. */
let minutesAhead = 0
/**
 * An instant on the server's clock: with `minutesAhead` at 5, `inMinutes(10)` is 15 minutes from
 * now on this computer.
 */
const inMinutes = (minutes: number) => new Date(Date.now() + (minutesAhead + minutes) * 60_000).toISOString()
const created = (id: string, more = {}) => ({
  id,
  url: `https://site.test/${id}`,
  expires_at: inMinutes(10),
  ...more,
})

/** The server gives these answers to POST requests, in order; a number is a refusal. */
function setUp(...answers: (Answer | Promise<Answer>)[]) {
  const calls: string[] = []
  setupApiClient({
    async fetch(input) {
      const { method, url } = input as Request
      calls.push(`${method} ${new URL(url).pathname.split('/').at(-1)}`)
      // Only a POST uses up an answer. A DELETE gets an empty object, so tests need not queue one
      // for it.
      const answer = method === 'POST' ? await answers.shift() : {}
      const headers = { date: new Date(inMinutes(0)).toUTCString() }
      return typeof answer === 'number'
        ? Response.json({}, { status: answer })
        : Response.json(answer, { headers })
    },
  })
  client.setConfig({ baseUrl: 'http://server.test' })
  const scope = effectScope()
  const onStarted = vi.fn()
  return { calls, scope, onStarted, session: scope.run(() => useBrowserSession('mira', onStarted))! }
}

const later = (answer: Answer) => new Promise<Answer>((resolve) => setTimeout(resolve, 100, answer))

beforeAll(() => i18nReady)
beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: 0 }))
afterEach(() => {
  minutesAhead = 0
  vi.useRealTimers()
})

it('renews a minute before the end, tries again after a failure, and does not delete what has expired', async () => {
  // The session lasts 600,000 ms and is renewed 60,000 ms earlier, at 540,000. The 500 leads to
  // another try after 5000 ms, an expiry of right now is raised to the same minimum, and the 404
  // ends the session.
  const { session, calls, scope, onStarted } = setUp(created('a'), 500, { expires_at: inMinutes(0) }, 404)
  await session.navigate(':3000')
  // A page is already shown, so the address is not used and only `iframeKey` rises, from 1 to 2.
  await session.refresh(':4000')
  expect([onStarted.mock.calls, session.iframeKey.value]).toEqual([[['localhost:3000/', ':3000']], 2])
  for (const [index, delay] of [540_000, 5000, 5000].entries()) {
    await pass(delay - 1)
    expect(calls).toHaveLength(index + 1)
    await pass(1)
    expect(calls[index + 1]).toBe('POST keepalive')
  }
  expect([session.status.value, session.frameSrc.value]).toEqual(['expired', ''])
  scope.stop()
  await pass()
  // Expiry has cleared the session id, so stopping the scope adds no DELETE to the four calls.
  expect(calls).toHaveLength(4)
})

it('renews in time when this computer has the wrong time', async () => {
  minutesAhead = 5
  const { session, calls } = setUp(created('a'), { expires_at: inMinutes(20) })
  await session.navigate('')
  // Taken at face value, the expiry would put the renewal at 840,000 ms. The `date` header
  // corrects the five minutes.
  await pass(540_000)
  expect(calls).toEqual(['POST sessions', 'POST keepalive'])
})

it('stops renewing when that is forbidden, and still deletes the session', async () => {
  const { session, calls, scope } = setUp(created('a'), 403)
  await session.navigate('')
  await pass(3_600_000)
  expect([session.status.value, session.frameSrc.value]).toEqual(['error', ''])
  scope.stop()
  await pass()
  // A refusal keeps the session id, unlike an expiry, so the session can still be deleted.
  expect(calls).toEqual(['POST sessions', 'POST keepalive', 'DELETE a'])
})

// The first address is turned down before any request. The other two sessions exist on the server
// by the time their URL proves unusable, so they have to be deleted.
it.each([
  ['example.test:80', {}, []],
  ['3000', { url: 'javascript:parent.api' }, ['POST sessions', 'DELETE a']],
  ['3000', { url: undefined }, ['POST sessions', 'DELETE a']],
])('shows nothing for %s answered with %o', async (address, more, expected) => {
  const { session, calls } = setUp(created('a', more))
  await session.navigate(address)
  await pass()
  expect([session.statusMessage.value.message, session.frameSrc.value, calls]).toEqual([
    'Browser unavailable',
    '',
    expected,
  ])
})

it('deletes a session that arrives after its pane has gone', async () => {
  const { session, calls, scope, onStarted } = setUp(later(created('late')))
  void session.navigate('3000')
  // Stopping the scope makes the pending request outdated. Its session is then deleted on arrival,
  // without a callback or a timer.
  scope.stop()
  await pass(100)
  expect([calls.at(-1), onStarted.mock.calls, vi.getTimerCount()]).toEqual(['DELETE late', [], 0])
})

it('keeps the newer page when an older request fails', async () => {
  const { session } = setUp(later(500), created('b'))
  void session.navigate('3000')
  await session.navigate('4000')
  await pass(100)
  expect([session.status.value, session.frameSrc.value]).toEqual(['connected', 'https://site.test/b'])
})
