/*
 * Checks how `fetchStreaming` sends a body that is still being written, against a real local
 * server. `startUpload` begins a request and hands back the stream's controller, so that each test
 * decides when the body goes on, ends or is aborted.
 */
import { once } from 'node:events'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { ClientRequest } from 'electron'
import { expect, it, onTestFinished } from 'vitest'
import { fetchStreaming, type Network } from './fetch'

const MIB = 1024 * 1024

/** Node's client stands in for Electron's, whose calls are modelled on it. */
const network: Network = {
  fetch,
  request: ({ url, method }) => request(url, { method }) as unknown as ClientRequest,
}

async function startUpload(firstBytes: number) {
  // An object rather than a number, so that a test sees the count grow while the upload runs.
  const arrived = { bytes: 0 }
  const server = createServer((incoming, response) => {
    incoming.on('data', (piece: Buffer) => (arrived.bytes += piece.length))
    // The answer comes only after the whole body, and repeats the length that the request
    // declared.
    incoming.on('end', () =>
      response.writeHead(201, { 'X-Length': incoming.headers['content-length'] ?? 'none' }).end('kept'),
    )
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  // The stream calls `start` while it is being constructed, so `page` is set before the next use.
  let page!: ReadableStreamDefaultController<Uint8Array>
  const body = new ReadableStream<Uint8Array>({ start: (controller) => (page = controller) })
  page.enqueue(new Uint8Array(firstBytes))
  const abort = new AbortController()
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const answer = fetchStreaming(network, url, { method: 'POST', body, signal: abort.signal })
  return { arrived, page, abort, answer }
}

it('sends a small body with its length', async () => {
  const { page, answer } = await startUpload(10)
  page.close()
  expect((await answer).headers.get('X-Length')).toBe('10')
})

it('sends a large body before it has ended', async () => {
  const { arrived, page, answer } = await startUpload(2 * MIB)
  // 2 MiB exceed the 1 MiB that `fetchStreaming` collects, so they must arrive while the stream is
  // still open.
  await expect.poll(() => arrived.bytes, { timeout: 20_000 }).toBe(2 * MIB)
  page.enqueue(new Uint8Array(5))
  page.close()
  const response = await answer
  expect([response.status, await response.text(), arrived.bytes]).toEqual([201, 'kept', 2 * MIB + 5])
})

it('gives an upload up when it is aborted', async () => {
  const { arrived, abort, answer } = await startUpload(2 * MIB)
  await expect.poll(() => arrived.bytes, { timeout: 20_000 }).toBeGreaterThan(0)
  abort.abort(new Error('page left'))
  await expect(answer).rejects.toThrow('page left')
})
