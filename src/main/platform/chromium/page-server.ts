import { createHash, randomBytes, X509Certificate } from 'node:crypto'
import {
  constants,
  createSecureServer,
  type IncomingHttpHeaders,
  type OutgoingHttpHeaders,
  type ServerHttp2Stream,
} from 'node:http2'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream as NodeReadableStream } from 'node:stream/web'
import { generate } from 'selfsigned'
import type { PageRequest } from '..'
import { PAGE_HOST, PAGE_ORIGIN, STARTING_PATH } from './page-address'

/** HTTP/1.1 headers that HTTP/2 doesn't allow. */
const HOP_HEADERS = ['connection', 'keep-alive', 'transfer-encoding', 'upgrade', 'proxy-connection']

/** Stands in the new window until the page comes, in the page's own background: an empty document would flash white. */
const STARTING_DOCUMENT = `<!doctype html>
<title>Tavro</title>
<style>
  html { background: oklch(98.1% 0.0026 63) }
  html.dark { background: oklch(18% 0.004 63); color-scheme: dark }
</style>
<script>
  const theme = localStorage.getItem('theme')
  const isSystemDark = matchMedia('(prefers-color-scheme: dark)').matches
  if (theme === 'dark' || (theme !== 'light' && isSystemDark)) document.documentElement.className = 'dark'
</script>`

type Handler = (request: Request) => Promise<Response>

export type PageServer = Awaited<ReturnType<typeof startPageServer>>

/**
 * Serves the page's origin on this computer. It speaks HTTP/2, since a browser opens only six HTTP/1.1 connections and
 * the page holds more streams than that. Only the window that has the key gets an answer.
 */
export async function startPageServer(answer: Handler, isBlocked: (request: PageRequest) => boolean) {
  const certificate = await generate([{ name: 'commonName', value: PAGE_HOST }], {
    keyType: 'ec',
    algorithm: 'sha256',
  })
  const key = randomBytes(32).toString('base64url')
  const cookie = { name: '__Host-tavro-window', value: key }
  const isWindow = (headers: IncomingHttpHeaders) =>
    headers.cookie?.split('; ').includes(`${cookie.name}=${cookie.value}`) === true

  const server = createSecureServer({
    key: certificate.private,
    cert: certificate.cert,
    settings: { maxConcurrentStreams: 1000 },
  })
  server.on('stream', (stream, headers) => {
    // The page left; the handler learns it through the request's signal.
    stream.on('error', () => {})
    const path = headers[':path'] ?? '/'
    if (path === STARTING_PATH) return answerAtOnce(stream, 200, STARTING_DOCUMENT)
    if (!isWindow(headers)) return answerAtOnce(stream, 403)
    const url = `${PAGE_ORIGIN}${path}`
    if (isBlocked({ url, frame: frameOf(headers) })) return stream.close(constants.NGHTTP2_CANCEL)
    void serve(stream, headers, url, answer)
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })

  const publicKey = new X509Certificate(certificate.cert).publicKey.export({ type: 'spki', format: 'der' })
  return {
    /** Lets a browser find this server and trust its certificate, and no other. */
    browserArguments: [
      `--host-resolver-rules=MAP ${PAGE_HOST}:443 127.0.0.1:${(server.address() as AddressInfo).port}`,
      `--ignore-certificate-errors-spki-list=${createHash('sha256').update(publicKey).digest('base64')}`,
    ],
    cookie,
    close: () => server.close(),
  }
}

/**
 * Derives the frame's origin from the request's headers. The frames above it are the page's own: otherwise the strict
 * cookie would be missing.
 */
function frameOf(headers: IncomingHttpHeaders): PageRequest['frame'] {
  const origin = headers['sec-fetch-site'] === 'same-origin' ? PAGE_ORIGIN : 'null'
  return { origin, top: { origin: PAGE_ORIGIN } }
}

function answerAtOnce(stream: ServerHttp2Stream, status: number, body = '') {
  stream.respond({ ':status': status, 'content-type': 'text/html' })
  stream.end(body)
}

async function serve(stream: ServerHttp2Stream, headers: IncomingHttpHeaders, url: string, answer: Handler) {
  const left = new AbortController()
  stream.once('close', () => left.abort(new Error('the page left')))
  const method = headers[':method'] ?? 'GET'
  const hasBody = !['GET', 'HEAD'].includes(method) && !stream.endAfterHeaders
  const request = new Request(url, {
    method,
    headers: Object.entries(headers).flatMap(([name, value]) =>
      name.startsWith(':') || value === undefined ? [] : [[name, String(value)] as [string, string]],
    ),
    signal: left.signal,
    ...(hasBody && { body: receive(stream), duplex: 'half' }),
  })
  try {
    await send(stream, method, await answer(request))
  } catch (error) {
    if (!left.signal.aborted) console.error('failed to answer the page', url, error)
    // An answer that breaks off must not look complete.
    stream.close(constants.NGHTTP2_INTERNAL_ERROR)
  }
}

/** The request's body, taken from the browser only as fast as it is read. */
function receive(stream: ServerHttp2Stream): ReadableStream<Uint8Array> {
  let isWanted = true
  return new ReadableStream(
    {
      start(controller) {
        stream.on('data', (chunk: Uint8Array) => {
          if (!isWanted) return
          stream.pause()
          controller.enqueue(chunk)
        })
        stream.on('end', () => isWanted && controller.close())
        stream.on('aborted', () => isWanted && controller.error(new Error('the page left')))
        stream.pause()
      },
      pull: () => void stream.resume(),
      cancel() {
        isWanted = false
        // The browser shows an answer only once it has got rid of the whole request.
        stream.resume()
      },
    },
    { highWaterMark: 0 },
  )
}

async function send(stream: ServerHttp2Stream, method: string, response: Response) {
  const headers: OutgoingHttpHeaders = { ':status': response.status }
  for (const [name, value] of response.headers) if (!HOP_HEADERS.includes(name)) headers[name] = value
  const hasBody = response.body !== null && method !== 'HEAD'
  if (stream.destroyed || !hasBody) await response.body?.cancel()
  if (stream.destroyed) return
  stream.respond(headers, { endStream: !hasBody })
  if (hasBody) await pipeline(Readable.fromWeb(response.body as NodeReadableStream), stream)
}
