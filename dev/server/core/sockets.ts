/*
 * Takes an upgrade request through a planned fault, the router, the ticket or origin check and the
 * admission, and only then lets the `ws` library shake hands. Until the handshake a failure is
 * answered as a bare HTTP status on the raw line; afterwards `run` can only close the socket. An
 * open socket stands in `desk.connections` until it closes, and one abort signal tells the call
 * that its line is gone.
 */
import { randomUUID } from 'node:crypto'
import { type IncomingMessage, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { takeTicket } from '../world/accounts'
import { Call } from './call'
import type { Desk } from './desk'
import { admit } from './dispatch'
import { Failure } from './failure'
import { isForeignOrigin, ownUrl } from './origin'
import type { SocketHandler } from './route'
import type { Match } from './router'

const CLOSE_INTERNAL_ERROR = 1011

/** Opens WebSockets. A ticket admits once, and only to the team that it was made for. */
export function createSockets(desk: Desk) {
  const server = new WebSocketServer({ noServer: true })

  async function upgrade(request: IncomingMessage, line: Duplex, head: Buffer) {
    const gone = new AbortController()
    line.on('close', () => gone.abort())
    // An `error` event that nobody listens to would end the whole process.
    line.on('error', () => line.destroy())
    try {
      const url = ownUrl(request)
      const fault = desk.faults.take('SOCKET', url.pathname)
      // A fault can combine its parts: it waits first, then either drops the line without an
      // answer or answers with its status.
      if (fault?.delay) await desk.faults.wait(fault)
      if (fault?.drop) return void line.destroy()
      if (fault?.status) throw new Failure(fault.status, 'http.service_unavailable')
      const match = desk.router.match('SOCKET', url.pathname, request.headers.host)
      if (!match) throw new Failure(404, 'http.not_found')
      const call = callOf(desk, request, url, match, gone.signal)
      admit(call, match.route, match.plane)
      server.handleUpgrade(request, line, head, (socket) => void run(call, match, socket))
    } catch (error) {
      if (!(error instanceof Failure)) logFailure(request, error)
      refuse(line, error instanceof Failure ? error.status : 500)
    }
  }

  async function run(call: Call, { route }: Match, socket: WebSocket) {
    const connection = {
      path: call.url.pathname,
      userId: call.userId,
      send: (frame: object) => socket.send(JSON.stringify(frame)),
      cut: () => socket.terminate(),
    }
    desk.connections.add(connection)
    // The set finds the record by identity, so the same object must be added and deleted.
    socket.on('close', () => desk.connections.delete(connection))
    socket.on('error', connection.cut)
    try {
      await (route.handler as SocketHandler)(call, socket)
    } catch (error) {
      logFailure(call.request, error)
      socket.close(CLOSE_INTERNAL_ERROR)
    }
  }

  const logFailure = ({ url = '' }: IncomingMessage, error: unknown) =>
    desk.state.log(`WebSocket ${url.split('?')[0]} failed: ${(error as Error).stack}`)

  return { upgrade, server }
}

function callOf(
  { state }: Desk,
  request: IncomingMessage,
  url: URL,
  { plane, params }: Match,
  signal: AbortSignal,
) {
  const given = url.searchParams.get('ticket')
  const ticket = given === null ? undefined : takeTicket(state, given)
  // A ticket that is given but not accepted ends here. It never falls back to the cookie.
  if (given !== null && !ticket) throw new Failure(401, 'BFF_WS_TICKET_INVALID')
  // Without a ticket the cookie decides, which the browser also sends with other sites' WebSockets.
  if (!ticket && isForeignOrigin(request)) throw new Failure(403, 'CROSS_ORIGIN_REQUEST_FORBIDDEN')
  return new Call({
    state,
    request,
    requestId: randomUUID(),
    url,
    plane,
    params,
    raw: Buffer.alloc(0),
    signal,
    ticket,
  })
}

function refuse(line: Duplex, status: number) {
  // An upgrade comes with a raw stream and no response object, so the answer is written by hand:
  // 404 gives `HTTP/1.1 404 Not Found`.
  line.end(`HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`)
}
