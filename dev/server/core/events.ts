import type { ServerResponse } from 'node:http'
import type { Call } from './call'
import type { Desk } from './desk'
import { Failure, failureBody } from './failure'
import type { Headers } from './reply'

/** Proxies on the way give up on a stream that stays silent for two minutes. */
const HEARTBEAT_MS = 15_000

/** Writes what an event generator yields. The first event comes before the headers, so that it may still refuse. */
export async function writeEvents(
  { state, connections }: Desk,
  call: Call,
  response: ServerResponse,
  events: AsyncIterator<object>,
  headers: Headers,
) {
  response.on('close', () => void events.return?.())
  let next = await events.next()
  if (response.destroyed) return

  response.writeHead(200, { ...headers, 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' })
  const send = (event: object) => void response.write(`data: ${JSON.stringify(event)}\n\n`)
  const connection = {
    path: call.url.pathname,
    userId: call.userId,
    send,
    cut: () => void response.destroy(),
  }
  const heartbeat = setInterval(() => response.write(': ping\n\n'), HEARTBEAT_MS)
  connections.add(connection)
  response.on('close', () => {
    clearInterval(heartbeat)
    connections.delete(connection)
  })

  try {
    for (; !next.done && !response.destroyed; next = await events.next()) send(next.value)
  } catch (error) {
    if (!(error instanceof Failure)) state.log(`${call.url.pathname} failed: ${(error as Error).stack}`)
    const failure = error instanceof Failure ? error : new Failure(500, 'internal')
    send({ type: 'error', ...failureBody(failure, 'data', call.requestId) })
  }
  response.end()
}
