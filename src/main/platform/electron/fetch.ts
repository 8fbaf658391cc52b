import { Readable } from 'node:stream'
import type { ClientRequest, IncomingMessage } from 'electron'

/** A body up to this size goes out in one piece and with its length, which every server accepts. */
const WHOLE_BODY_BYTES = 1024 * 1024
/** Chromium sets these itself, and refuses a request that names them. */
const OWN_HEADERS = new Set([
  'connection',
  'content-length',
  'keep-alive',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
])
const BODILESS_STATUSES = new Set([204, 205, 304])

export interface Network {
  fetch(url: string, init: RequestInit): Promise<Response>
  request(options: { url: string; method?: string; origin?: string }): ClientRequest
}

type BodyReader = ReadableStreamDefaultReader<Uint8Array>

/** Electron's own `fetch` collects the whole body before it sends anything. This one streams a large upload. */
export async function fetchStreaming(network: Network, url: string, init: RequestInit): Promise<Response> {
  if (!(init.body instanceof ReadableStream)) return await network.fetch(url, init)
  const reader: BodyReader = init.body.getReader()
  const head: Uint8Array[] = []
  for (let size = 0; size <= WHOLE_BODY_BYTES;) {
    const { done, value } = await reader.read()
    if (done) return await network.fetch(url, { ...init, body: Buffer.concat(head) })
    head.push(value)
    size += value.length
  }
  return await upload(network, url, init, Buffer.concat(head), reader)
}

function upload(network: Network, url: string, init: RequestInit, head: Buffer, rest: BodyReader) {
  const { method, signal } = init
  const headers = new Headers(init.headers)
  return new Promise<Response>((resolve, reject) => {
    signal?.throwIfAborted()
    const request = network.request({ url, method, origin: headers.get('origin') ?? undefined })
    request.chunkedEncoding = true
    for (const [name, value] of headers) if (!OWN_HEADERS.has(name)) request.setHeader(name, value)

    function giveUp(reason: unknown) {
      reject(reason)
      request.abort()
      rest.cancel(reason).catch(() => {}) // The body itself has failed.
    }
    signal?.addEventListener('abort', () => giveUp(signal.reason), { once: true })
    request.on('error', giveUp)
    request.on('response', (answer) => {
      try {
        resolve(toResponse(answer))
      } catch (error) {
        giveUp(error)
      }
    })
    send(request, head, rest).catch(giveUp)
  })
}

/** Reads the next piece only when the last one has gone out. */
async function send(request: ClientRequest, head: Buffer, rest: BodyReader) {
  let piece: Uint8Array | undefined = head
  while (piece) {
    const bytes = Buffer.from(piece.buffer, piece.byteOffset, piece.length)
    await new Promise<void>((written) => request.write(bytes, undefined, () => written()))
    piece = (await rest.read()).value
  }
  request.end()
}

function toResponse(answer: IncomingMessage): Response {
  const headers = Object.entries(answer.headers).flatMap(([name, values]) =>
    [values].flat().map((value): [string, string] => [name, value]),
  )
  // Electron's answer is a readable stream, though its type doesn't say so.
  const body = Readable.toWeb(answer as unknown as Readable) as ReadableStream<Uint8Array>
  const status = answer.statusCode
  return new Response(BODILESS_STATUSES.has(status) ? null : body, {
    status,
    statusText: answer.statusMessage,
    headers,
  })
}
