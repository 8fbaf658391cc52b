/*
 * Checks what passes between the page, the shell and the server: cookies and headers, documents
 * and frames, failures, streams, and large bodies in both directions. Requests go out from inside
 * the page by `evaluate`, and the server's canned answers and its `requests` list show what
 * arrived. Shell and server are shared by the whole file; before each test the page is loaded
 * afresh and the list emptied, but the cookies stay.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { type Answer, startApiServer, startTestShell } from './support'

type TestShell = Awaited<ReturnType<typeof startTestShell>>
type ApiServer = Awaited<ReturnType<typeof startApiServer>>

/**
 * Makes an answer that sends the given text as an HTML document.
 */
const html =
  (text: string): Answer =>
  (_request, response) =>
    response.setHeader('Content-Type', 'text/html').end(text)

/**
 * Tries to reach the server and the shell from inside a frame, and tells the page what it found of the shell. A
 * sandboxed frame starts in a process of its own, where the shell's script can come a moment late, so it waits for that.
 */
const INTRUDER = `<script>
  fetch('https://app.tavro.localhost/api/secret', { mode: 'no-cors', credentials: 'include' })
    .catch(() => {})
    .then(async () => {
      while (window.__tavroRequest) await new Promise((resolve) => setTimeout(resolve, 10))
      return Object.getOwnPropertyNames(window).filter((name) => /^__(tavro|playwright)/.test(name))
    })
    .catch(String)
    .then((answer) => parent.postMessage([typeof window.api, answer], '*'))
</script>`

let server: ApiServer
let shell: TestShell

beforeAll(async () => {
  server = await startApiServer({
    '/api/v1/login': (_request, response) => {
      response.setHeader('Set-Cookie', 'session=secret; HttpOnly; Path=/; Max-Age=3600').end('{}')
    },
    '/api/v1/me': (request, response) => response.end(JSON.stringify(request.headers)),
    '/api/file.html': html('<script>parent.document.title = document.title = "taken over"</script>'),
    '/api/moved': (_request, response) => response.writeHead(302, { Location: '/api/v1/me' }).end(),
    '/api/secret': (_request, response) => response.end('secret'),
    '/api/events': (_request, response) => {
      response.setHeader('Content-Type', 'text/event-stream')
      // The response is not ended, so the page can see this event only if it is handed on while
      // the stream is still open.
      response.write('data: first\n\n')
    },
    '/api/small-uploads': (_request, response) => response.writeHead(413).end('too large'),
    '/intruder': html(INTRUDER),
  })
  shell = await startTestShell({ serverUrl: server.url })
})
afterAll(async () => {
  await shell?.close()
  server?.close()
})
beforeEach(async () => {
  // Loading the page first removes frames and titles of the test before. Emptying the list
  // afterwards leaves out the requests that this load makes.
  await shell.page.goto(shell.platform.pageOrigin)
  server.requests.length = 0
})

it('keeps the sign-in cookie to itself and sends it with every call', async () => {
  const seen = await shell.page.evaluate(async () => {
    const login = await fetch('/api/v1/login', { method: 'POST' })
    // This path echoes the request headers, so `sent` is what the server received and not what the
    // page set.
    const sent = (await (await fetch('/api/v1/me')).json()) as Record<string, string>
    return { cookies: document.cookie, answer: [...login.headers.keys()], sent }
  })
  expect(seen.cookies).toBe('')
  expect(seen.answer).not.toContain('set-cookie')
  // The server sees its own origin and a same-origin request, although the page lives at another
  // origin.
  expect(seen.sent).toMatchObject({
    cookie: 'session=secret',
    origin: server.url,
    'sec-fetch-site': 'same-origin',
  })
  expect(seen.sent.referer).toBeUndefined()
})

it('never runs a document of the server as the application', async () => {
  const { page } = shell
  await page.evaluate(async () => {
    const frame = document.createElement('iframe')
    frame.src = '/api/file.html'
    document.body.append(frame)
    // Waits for the load, because a script in the frame would have changed the title by then.
    await new Promise((resolve) => (frame.onload = resolve))
  })
  expect(await page.title()).toBe('Page')
  await page.evaluate(() => location.assign('/api/file.html'))
  await page.waitForURL('**/api/file.html')
  // The document has no title of its own, and its script would set one. Empty means that it was
  // shown without running.
  expect(await page.title()).toBe('')
})

// The frames are functions because this table is built before `beforeAll` has set `server`.
it.each([
  { of: 'another site', frame: () => ({ src: `${server.url}/intruder` }), mayCall: false },
  { of: 'shown content', frame: () => ({ srcdoc: INTRUDER, sandbox: 'allow-scripts' }), mayCall: false },
  { of: "the page's own", frame: () => ({ srcdoc: INTRUDER }), mayCall: true },
])('keeps a frame of $of away from the shell', async ({ frame, mayCall }) => {
  const outcomes = await shell.page.evaluate((attributes) => {
    const frame = document.createElement('iframe')
    for (const [name, value] of Object.entries(attributes)) frame.setAttribute(name, value)
    document.body.append(frame)
    // The frame posts its message after its fetch has settled, so the request list is complete
    // once this resolves.
    return new Promise((resolve) => (onmessage = ({ data }) => resolve(data)))
  }, frame())
  expect(outcomes).toEqual(['undefined', []])
  // A `srcdoc` frame without a sandbox shares the page's origin, and its call goes through once.
  // The other two have a different origin, and theirs must not reach the server.
  expect(server.requests.filter(({ url }) => url === '/api/secret')).toHaveLength(mayCall ? 1 : 0)
})

it('lets the page tell a server that is away from one that refuses', async () => {
  const answers = await shell.page.evaluate(async () => {
    const ask = async (path: string) => {
      const answer = await fetch(path)
      return [answer.status, answer.headers.get('content-type'), await answer.text()]
    }
    return [await ask('/api/moved'), await ask('/api/unknown')]
  })
  // The redirect is not followed but becomes a 502 with a text of the shell's own, whereas an
  // unknown path keeps the server's 404. Status and prefix together tell the two apart.
  expect(answers[0]).toEqual([
    502,
    'text/plain; charset=utf-8',
    expect.stringMatching(/^tavro-app proxy error: ./),
  ])
  expect(answers[1]?.[0]).toBe(404)
})

it('hands on each event as it comes, on more streams than a browser opens connections', async () => {
  const texts = await shell.page.evaluate(async () => {
    // Browsers open about six connections to a host over HTTP/1.1. These streams stay open, so
    // with that limit the seventh fetch would wait forever and `Promise.all` with it.
    const streams = await Promise.all(Array.from({ length: 20 }, () => fetch('/api/events')))
    const chunks = await Promise.all(streams.map((answer) => answer.body!.getReader().read()))
    return chunks.map(({ value }) => new TextDecoder().decode(value))
  })
  expect(texts).toEqual(Array(20).fill('data: first\n\n'))
})

it('shows a refusal even when the server leaves the rest of an upload unread', async () => {
  const answer = await shell.page.evaluate(async () => {
    // 20 MB, too much to fit into the buffers on the way, so the refusal arrives while the upload
    // is still unfinished.
    const file = new Blob([new Uint8Array(20_000_000)])
    const refusal = await fetch('/api/small-uploads', { method: 'POST', body: file })
    return [refusal.status, await refusal.text()]
  })
  expect(answer).toEqual([413, 'too large'])
})

it('takes no more of a download than the page reads', async () => {
  const chunk = new Uint8Array(1_000_000)
  let sent = 0
  server.answers['/api/endless'] = (_request, response) => {
    const send = () => {
      // `write` returns false when the buffer is full, which ends the loop until 'drain' starts it
      // again. `sent` counts the chunks of 1 MB.
      do sent += 1
      while (response.write(chunk))
    }
    response.on('drain', send)
    send()
  }
  await shell.page.evaluate(async () => {
    const { body } = await fetch('/api/endless')
    // Reads a single chunk and leaves the reader open, so the download is neither finished nor
    // cancelled.
    await body!.getReader().read()
  })
  // The server has to stop sending once the buffers on the way are full, at some 70 MB.
  let before = 0
  // The old `before` is read before the assignment replaces it. With `before` at 40 and `sent` at
  // 55 this is false and stores 55; if `sent` is still 55 half a second later, it is true.
  const hasStopped = () => before === (before = sent)
  await expect.poll(hasStopped, { interval: 500 }).toBe(true)
  expect(sent).toBeLessThan(100)
})
