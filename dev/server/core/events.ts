import type { ServerResponse } from 'node:http'
import { Failure, failureBody } from './failure'
import type { Headers } from './reply'

/** Proxies on the way give up on a stream that stays silent for two minutes. */
const HEARTBEAT_MS = 15_000

export interface StreamOptions {
  requestId: string
  headers: Headers
  cutAfter?: string
  log: (line: string) => void
}

/** Writes what an event generator yields. The first event comes before the headers, so that it may still refuse. */
export async function writeEvents(
  response: ServerResponse,
  events: AsyncIterator<object>,
  { requestId, headers, cutAfter, log }: StreamOptions,
) {
  // A generator that waits for something else ends at its next step.
  response.on('close', () => void events.return?.())
  let next = await events.next()
  if (response.destroyed) return

  response.writeHead(200, {
    ...headers,
    'Content-Type': 'text/event-stream',
    'Cache-Control': 'no-store',
    'X-Accel-Buffering': 'no',
  })
  const send = (event: object) => response.write(`data: ${JSON.stringify(event)}\n\n`)
  const heartbeat = setInterval(() => response.write(': ping\n\n'), HEARTBEAT_MS)
  response.on('close', () => clearInterval(heartbeat))
  try {
    while (!next.done && !response.destroyed) {
      send(next.value)
      if (cutAfter && (next.value as { type?: string }).type === cutAfter) {
        // Gives the event time to leave before the connection goes.
        setTimeout(() => response.destroy(), 20)
        return
      }
      next = await events.next()
    }
  } catch (error) {
    if (!(error instanceof Failure)) log(`event stream failed: ${(error as Error).stack}`)
    const failure = error instanceof Failure ? error : new Failure(500, 'internal')
    send({ type: 'error', ...failureBody(failure, 'data', requestId) })
  }
  clearInterval(heartbeat)
  response.end()
}
