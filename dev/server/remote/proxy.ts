/** Passes the requests and WebSockets of a browser session on to a port of this computer. */
import { type IncomingHttpHeaders, type IncomingMessage, request } from 'node:http'
import { WebSocket } from 'ws'
import type { Call } from '../core/call'
import { type Headers, html, type Reply, StreamedReply } from '../core/reply'

/**
 * These describe a single connection, and each side of the proxy negotiates its own. Node gives
 * header names in lower case, so the pattern needs no other form.
 */
const HOP_HEADERS = /^(?:connection|keep-alive|transfer-encoding|upgrade|sec-websocket-.*)$/

function endToEnd(headers: IncomingHttpHeaders): Headers {
  const kept: Headers = {}
  for (const [name, value] of Object.entries(headers)) {
    if (value !== undefined && !HOP_HEADERS.test(name)) kept[name] = value
  }
  return kept
}

/** Names `localhost` as the host, since development servers refuse other names. */
function requestHeaders({ headers }: IncomingMessage, port: number): Headers {
  const host = `localhost:${port}`
  // Only the session's own origin is renamed along with the host; a foreign one reaches the site
  // as it is.
  const isOwnOrigin = headers.origin === `http://${headers.host}`
  return { ...endToEnd(headers), host, ...(isOwnOrigin && { origin: `http://${host}` }) }
}

/** A redirect to the site's own name stays inside the session. */
function answerHeaders({ headers }: IncomingMessage, port: number, guestHost: string): Headers {
  const ownOrigin = new RegExp(String.raw`^http://(?:localhost|127\.0\.0\.1):${port}(?=/|$)`)
  const location = headers.location?.replace(ownOrigin, `http://${guestHost}`)
  return endToEnd({ ...headers, location })
}

export const notice = (status: number, text: string) =>
  html(
    `<!doctype html><p style="margin: 40vh 1em 0; text-align: center; font: 13px system-ui">${text}`,
    status,
  )

export function forwardRequest(call: Call, port: number): Promise<Reply> {
  const { method, url: path } = call.request
  const headers = requestHeaders(call.request, port)
  // Never rejects on a failed connection: the error becomes a 502 page. It resolves once the
  // answer's headers are there, and the body is streamed afterwards.
  return new Promise((resolve) => {
    request({ host: 'localhost', port, method, path, headers, signal: call.signal, agent: false })
      .on('response', (answer) => {
        const passedOn = answerHeaders(answer, port, call.header('host'))
        resolve(new StreamedReply(answer.statusCode ?? 502, answer, passedOn))
      })
      .on('error', () => resolve(notice(502, `Nothing answers on port ${port} of this workspace.`)))
      .end(call.raw)
  })
}

export function forwardSocket(call: Call, guest: WebSocket, port: number) {
  const site = new WebSocket(`ws://localhost:${port}${call.request.url}`, guest.protocol || [], {
    headers: requestHeaders(call.request, port),
  })
  // The guest may send before the site has accepted. Its messages wait for this promise and then
  // go out in their order.
  const opened = new Promise((resolve) => site.once('open', resolve))
  guest.on('message', (data, binary) => void opened.then(() => site.send(data, { binary })))
  site.on('message', (data, binary) => guest.send(data, { binary }))
  guest.on('close', () => site.close())
  site.on('close', () => guest.close())
  // Also covers a site that never opens: the guest is cut off rather than left waiting.
  site.on('error', () => guest.terminate())
}
