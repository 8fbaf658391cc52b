import { randomUUID } from 'node:crypto'
import { type IncomingMessage, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { WebSocketServer } from 'ws'
import { takeTicket } from '../world/accounts'
import { Call } from './call'
import { admit, type Desk } from './dispatch'
import { Failure } from './failure'
import type { SocketHandler } from './route'

const CLOSE_INTERNAL_ERROR = 1011

/** Opens WebSockets. A ticket admits once, and only to the team that it was made for. */
export function createSockets(desk: Desk) {
  const server = new WebSocketServer({ noServer: true })

  async function upgrade(request: IncomingMessage, connection: Duplex, head: Buffer) {
    const url = new URL(request.url ?? '/', 'http://localhost')
    const match = desk.router.match('SOCKET', url.pathname)
    const gone = new AbortController()
    connection.on('close', () => gone.abort())
    connection.on('error', () => connection.destroy())
    try {
      const fault = desk.faults.take('SOCKET', url.pathname)
      if (fault?.delay) await sleep(fault.delay)
      if (fault?.drop) return void connection.destroy()
      if (fault?.status) throw new Failure(fault.status, 'http.service_unavailable')
      if (!match) throw new Failure(404, 'http.not_found')

      const given = url.searchParams.get('ticket')
      const ticket = given === null ? undefined : takeTicket(desk.state, given)
      if (given !== null && !ticket) throw new Failure(401, 'BFF_WS_TICKET_INVALID')
      const call = new Call({
        ...desk,
        request,
        requestId: randomUUID(),
        url,
        plane: match.plane,
        params: match.params,
        raw: Buffer.alloc(0),
        signal: gone.signal,
        ticket,
      })
      admit(call, match.route, match.plane)
      server.handleUpgrade(request, connection, head, (socket) => {
        socket.on('error', () => socket.terminate())
        Promise.resolve()
          .then(() => (match.route.handler as SocketHandler)(call, socket))
          .catch((error: Error) => {
            desk.state.log(`WebSocket ${url.pathname} failed: ${error.stack}`)
            socket.close(CLOSE_INTERNAL_ERROR)
          })
      })
    } catch (error) {
      if (!(error instanceof Failure))
        desk.state.log(`WebSocket ${url.pathname} failed: ${(error as Error).stack}`)
      const status = error instanceof Failure ? error.status : 500
      connection.end(
        `HTTP/1.1 ${status} ${STATUS_CODES[status] ?? ''}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`,
      )
    }
  }

  return { upgrade, server }
}
