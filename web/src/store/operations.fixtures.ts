/** A page and a server whose event streams the test writes, for the stores that follow an operation. */
import { PiniaColada, useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { createPinia } from 'pinia'
import { onTestFinished, vi } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import { currentTeamId, setupApiClient } from '@/lib/api-client'
import { notifyAuthSessionCleared } from '@/lib/auth-session'

export const OWN_REQUEST = 'request-own'

/** A number refuses with that status, "lost" is no answer at all, and "stream" opens an event stream. */
type Answer = object | number | 'lost' | 'stream'

/**
 * Puts fakes in place of the clock, the network and the toasts, and installs the plugins in an app
 * of its own. Answers are looked up at each request by method and path, in the form "GET /path",
 * so a test may fill or change `answers` after this returns. Call it within a running test, where
 * onTestFinished can register the clean-up.
 */
export async function operationsWorld() {
  await i18nReady
  vi.useFakeTimers()
  const answers: Record<string, Answer> = {}
  const requests: { call: string; team: string | null; body: string }[] = []
  let stream: ReadableStreamDefaultController<Uint8Array>

  async function fetch(input: RequestInfo | URL, init?: RequestInit) {
    const request = input instanceof Request ? input : new Request(input, init)
    const call = `${request.method} ${new URL(request.url).pathname}`
    requests.push({ call, team: request.headers.get('X-Team-ID'), body: await request.text() })
    // Without an entry, a GET is refused with 404 and another method opens a stream.
    const answer = answers[call] ?? (request.method === 'GET' ? 404 : 'stream')
    if (answer === 'lost') throw new TypeError('Failed to fetch')
    if (typeof answer === 'number') return Response.json({}, { status: answer })
    if (answer !== 'stream') return Response.json(answer)
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        // Only the newest stream is kept: `send` and `endStream` act on the one opened last.
        stream = controller
      },
    })
    return new Response(body, { headers: { 'X-Request-ID': OWN_REQUEST } })
  }
  setupApiClient({ baseUrl: 'http://server.test', fetch })
  currentTeamId.value = 'team-a'

  const toasts: string[] = []
  for (const kind of ['success', 'warning', 'error'] as const) {
    vi.spyOn(toast, kind).mockImplementation((message) => String(toasts.push(`${kind}: ${message}`)))
  }

  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/', component: {} }] })
  const plugins = [createPinia(), PiniaColada, i18n, router]
  const app = createApp({})
  for (const plugin of plugins) app.use(plugin)
  const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
  onTestFinished(() => {
    // Comes first, so that what the stores do at the sign-out still meets the fake clock and the
    // mocked toasts.
    notifyAuthSessionCleared('logout')
    vi.useRealTimers()
    vi.restoreAllMocks()
  })

  return {
    answers,
    requests,
    toasts,
    plugins,
    pass,
    queryCache: app.runWithContext(() => useQueryCache()),
    async send(...events: object[]) {
      // Lets a request that has just been started reach `fetch` and open its stream; the pass at
      // the end lets the reader take in the events.
      await pass()
      stream.enqueue(
        new TextEncoder().encode(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')),
      )
      await pass()
    },
    async endStream() {
      await pass()
      stream.close()
      await pass()
    },
  }
}
