import { afterEach, expect, it, vi } from 'vitest'
import { createApiProxy, resolveUpstreamTarget } from './api-proxy'

const BASE_URL = 'https://server.example/sub'
const IDLE_MS = 1000

type Upstream = (url: string, init: RequestInit) => Promise<Response>

function proxy(fetch: Upstream) {
  const clearCookies = vi.fn(async () => {})
  const { forwardApiRequest, abortLiveUpstreamRequests } = createApiProxy(
    { fetch, clearCookies },
    { idleMs: IDLE_MS },
  )
  const ask = (path: string, init?: RequestInit) =>
    forwardApiRequest(new Request(`tavro-app://app${path}`, init), BASE_URL)
  return { ask, clearCookies, abortLiveUpstreamRequests }
}

/** Never answers, and fails when the request is aborted, as an HTTP client does. */
const silent: Upstream = (_url, { signal }) =>
  new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))

const endless = () => new ReadableStream<Uint8Array>({ pull: (body) => body.enqueue(new Uint8Array(10)) })

afterEach(() => vi.useRealTimers())

it.each([
  ['/api/tavro/bots', 'https://server.example/sub/api/tavro/bots?a=1'],
  ['/api/../../other', undefined],
  ['/api/../admin', undefined],
  ['//evil.example/api/x', undefined],
])('maps %s to %s', (pathname, target) => {
  expect(resolveUpstreamTarget(BASE_URL, pathname, '?a=1')).toBe(target)
})

it('speaks to the server as its own page and hands back nothing of the connection', async () => {
  let sent: Headers | undefined
  const { ask } = proxy(async (_url, { headers }) => {
    sent = new Headers(headers)
    const answer = new Headers({ 'Content-Encoding': 'gzip', 'Content-Length': '3', 'X-Request-ID': '7' })
    answer.append('Set-Cookie', 'session=1')
    return new Response('{}', { status: 201, headers: answer })
  })
  const headers = { Cookie: 'a=1', Origin: 'tavro-app://app', 'Sec-Fetch-Mode': 'navigate', 'X-Team-ID': 't' }
  const answer = await ask('/api/tavro/bots', { headers })

  expect(Object.fromEntries(sent!)).toEqual({
    origin: 'https://server.example',
    'sec-fetch-site': 'same-origin',
    'sec-fetch-mode': 'cors',
    'sec-fetch-dest': 'empty',
    'x-team-id': 't',
  })
  expect(answer.status).toBe(201)
  expect(Object.fromEntries(answer.headers)).toEqual({
    'cache-control': 'no-store',
    'content-security-policy': 'sandbox',
    'content-type': 'text/plain;charset=UTF-8',
    'x-request-id': '7',
  })
})

it('tells the page when the server is away, when it is silent and when it is not to be used', async () => {
  vi.useFakeTimers()
  const text = async (answer: Promise<Response>) => {
    const { status, headers } = await answer
    expect(headers.has('X-Tavro-No-Answer')).toBe(true)
    return [status, await (await answer).text()]
  }
  const away = proxy(() => Promise.reject(new Error('connect ECONNREFUSED')))
  expect(await text(away.ask('/api/x'))).toEqual([502, 'tavro-app proxy error: connect ECONNREFUSED'])

  const waiting = text(proxy(silent).ask('/api/x'))
  await vi.advanceTimersByTimeAsync(IDLE_MS)
  expect(await waiting).toEqual([502, 'tavro-app proxy error: tavro-app upstream idle for 1000ms'])

  const { forwardApiRequest } = createApiProxy({ fetch: silent, clearCookies: async () => {} })
  const request = new Request('tavro-app://app/api/x')
  expect(await text(forwardApiRequest(request, 'https://me:secret@server.example'))).toEqual([
    502,
    'tavro-app proxy error: desktop API target outside configured deployment',
  ])
})

it('gives a long upload its time, as long as something goes out', async () => {
  vi.useFakeTimers()
  const { ask } = proxy(async (_url, { body, signal }) => {
    const reader = (body as ReadableStream<Uint8Array>).getReader()
    for (let chunk = 0; chunk < 5; chunk += 1) {
      await reader.read()
      await new Promise((resolve) => setTimeout(resolve, IDLE_MS * 0.9))
      signal?.throwIfAborted()
    }
    return new Response('done')
  })
  const answer = ask('/api/upload', { method: 'POST', body: endless(), duplex: 'half' } as RequestInit)
  await vi.advanceTimersByTimeAsync(IDLE_MS * 5)
  expect((await answer).status).toBe(200)
})

it('takes from the server only what the page reads, and lets go when the page does', async () => {
  let offered = 0
  let signal: AbortSignal | null | undefined
  const body = new ReadableStream<Uint8Array>(
    { pull: (controller) => controller.enqueue(new Uint8Array((offered += 1))) },
    { highWaterMark: 0 },
  )
  const { ask } = proxy(async (_url, init) => {
    signal = init.signal
    return new Response(body)
  })
  const reader = (await ask('/api/download')).body!.getReader()
  await reader.read()
  await reader.read()
  expect(offered).toBe(2)
  await reader.cancel('enough')
  expect(signal?.reason).toEqual(new Error('renderer cancelled: enough'))
})

it('ends open streams when their page goes', async () => {
  const { ask, abortLiveUpstreamRequests } = proxy(async (_url, { signal }) => {
    const events = new ReadableStream({
      start: (body) => signal?.addEventListener('abort', () => body.error(signal.reason)),
    })
    return new Response(events)
  })
  const reading = (await ask('/api/events')).body!.getReader().read()
  abortLiveUpstreamRequests()
  await expect(reading).rejects.toThrow('tavro-app upstream aborted: page navigation')
})

it('forgets the sign-in when the page signs out, even if the server never hears of it', async () => {
  const { ask, clearCookies } = proxy(() => Promise.reject(new Error('away')))
  await ask('/api/v1/users/me', { method: 'POST' })
  await ask('/api/v1/auth/logout')
  expect(clearCookies).not.toHaveBeenCalled()
  expect((await ask('/api/v1/auth/logout', { method: 'POST' })).status).toBe(502)
  expect(clearCookies).toHaveBeenCalledWith('https://server.example/sub/api/v1/auth/logout')
})

it.each([
  ['/api/tavro/bots/backup/import', 200],
  ['/api/tavro/bots/backup/import/preview', 200],
  ['/api/tavro/bots/mira/backup/export', 200],
  ['/api/tavro/bots/mira/mcp', 502],
])('after a long silence %s is answered with %i', async (path, status) => {
  vi.useFakeTimers()
  const { ask } = proxy(async (_url, { body, signal }) => {
    await new Response(body).text()
    await new Promise((resolve) => setTimeout(resolve, IDLE_MS * 10))
    signal?.throwIfAborted()
    return new Response('done')
  })
  const answer = ask(path, { method: 'POST', body: 'archive' })
  await vi.advanceTimersByTimeAsync(IDLE_MS * 11)
  expect((await answer).status).toBe(status)
})
