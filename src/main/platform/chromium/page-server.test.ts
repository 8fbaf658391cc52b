/*
 * Tests the page server from outside, through a real HTTP/2 client in place of the browser.
 * `serve` starts a server around the given handler and returns the window's cookie along with
 * `ask`, which sends one request and collects the full answer. Each test decides whether to send
 * that cookie.
 */
import { once } from 'node:events'
import { connect, type OutgoingHttpHeaders } from 'node:http2'
import { expect, it, onTestFinished } from 'vitest'
import { PAGE_ORIGIN } from './page-address'
import { startPageServer } from './page-server'

async function serve(answer: (request: Request) => Promise<Response>) {
  const server = await startPageServer(answer, () => false)
  const [, port] = /:(\d+)$/.exec(server.browserArguments[0]!)!
  // The certificate is self-signed, so Node would refuse it.
  const client = connect(`https://127.0.0.1:${port}`, { rejectUnauthorized: false })
  onTestFinished(() => {
    client.destroy()
    server.close()
  })
  const cookie = `${server.cookie.name}=${server.cookie.value}`

  async function ask(headers: OutgoingHttpHeaders, body?: Uint8Array) {
    const stream = client.request({ ':path': '/page', ...headers }, { endStream: !body })
    if (body) stream.end(body)
    const [head] = (await once(stream, 'response')) as [OutgoingHttpHeaders]
    // `toArray` rejects when the stream breaks off, which the last test relies on.
    return { status: head[':status'], text: Buffer.concat(await stream.toArray()).toString() }
  }
  return { ask, cookie }
}

it('answers nobody but the window that has the key', async () => {
  const { ask, cookie } = await serve(async ({ url }) => new Response(url))
  // The key counts as one whole entry among other cookies, so a single extra character after it is
  // refused below.
  expect(await ask({ cookie: `theme=dark; ${cookie}` })).toEqual({ status: 200, text: `${PAGE_ORIGIN}/page` })
  expect(await ask({})).toEqual({ status: 403, text: '' })
  expect(await ask({ cookie: `${cookie}x` })).toEqual({ status: 403, text: '' })
})

it('brings a refusal to a page that is still sending', async () => {
  const { ask, cookie } = await serve(async ({ body }) => {
    await body?.cancel()
    return new Response('too large', { status: 413 })
  })
  // Five million bytes exceed HTTP/2's initial window of 65,535, so the client is still sending
  // when the handler cancels the body.
  const upload = ask({ ':method': 'POST', cookie }, new Uint8Array(5_000_000))
  expect(await upload).toEqual({ status: 413, text: 'too large' })
})

it('does not let a broken answer look complete', async () => {
  let sent = 0
  const { ask, cookie } = await serve(async () => {
    const body = new ReadableStream({
      pull(controller) {
        // The first pull delivers ten bytes and the next one fails, when status 200 can no longer
        // be taken back.
        if ((sent += 1) === 1) controller.enqueue(new Uint8Array(10))
        else controller.error(new Error('the server left'))
      },
    })
    return new Response(body)
  })
  await expect(ask({ cookie })).rejects.toThrow()
})
