import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import { permissionsOn } from '../world/bots'
import { Call } from './call'
import { writeEvents } from './events'
import { Failure, failureBody } from './failure'
import { type Fault, Faults } from './faults'
import { servePage } from './page'
import { type Headers, json, Reply } from './reply'
import type { Handler, Route } from './route'
import { planeOf, type Router } from './router'
import type { State } from './state'

export interface Logged {
  method: string
  path: string
  query: string
  headers: IncomingMessage['headers']
  body: string
  status: number
}

export interface Desk {
  state: State
  router: Router
  faults: Faults
  page: string
  /** The latest calls of both APIs, newest last. */
  calls: Logged[]
}

const KEPT_CALLS = 500
const BODY_LIMIT = 1024 ** 3

/** Answers one HTTP request. */
export async function answer(desk: Desk, request: IncomingMessage, response: ServerResponse) {
  const requestId = randomUUID()
  const headers: Headers = { 'X-Request-ID': requestId }
  const url = new URL(request.url ?? '/', 'http://localhost')
  const method = request.method ?? 'GET'
  const plane = planeOf(url.pathname)
  const gone = new AbortController()
  response.on('close', () => gone.abort())

  const match = desk.router.match(method, url.pathname)
  if (!match && !url.pathname.startsWith('/api/') && method === 'GET') {
    return servePage(desk.page, url.pathname, response, headers)
  }

  const logged: Logged = {
    method,
    path: url.pathname,
    query: url.search,
    headers: request.headers,
    body: '',
    status: 0,
  }
  if (url.pathname.startsWith('/api/')) {
    desk.calls.push(logged)
    if (desk.calls.length > KEPT_CALLS) desk.calls.shift()
  }
  response.on('finish', () => (logged.status = response.statusCode))

  try {
    const fault = url.pathname.startsWith('/api/') ? desk.faults.take(method, url.pathname) : undefined
    if (fault?.delay) await sleep(fault.delay)
    const raw = await readBody(request)
    logged.body = raw.subarray(0, 20_000).toString('utf8')
    if (fault?.drop === 'before') return void response.destroy()
    if (fault?.status) return send(response, forced(fault), headers)

    refuseForeignOrigin(request, method)
    if (!match) throw unknownAddress(desk.router, url.pathname)
    const call = new Call({
      ...desk,
      request,
      requestId,
      url,
      plane: match.plane,
      params: match.params,
      raw,
      signal: gone.signal,
    })
    admit(call, match.route, match.plane)
    const result = await (match.route.handler as Handler)(call)
    if (fault?.drop === 'after') return void response.destroy()
    if (isEvents(result)) {
      const log = (line: string) => desk.state.log(line)
      return await writeEvents(response, result, { requestId, headers, cutAfter: fault?.cutAfter, log })
    }
    send(response, toReply(result), headers)
  } catch (error) {
    if (!(error instanceof Failure))
      desk.state.log(`${method} ${url.pathname} failed: ${(error as Error).stack}`)
    if (response.headersSent) return void response.destroy()
    const failure = error instanceof Failure ? error : new Failure(500, 'internal')
    const form = plane === 'control' ? 'control' : 'data'
    send(response, json(failureBody(failure, form, requestId), failure.status), headers)
  }
}

/** Refuses a call whose user, team, bot or permission is missing. */
export function admit(call: Call, { path, options }: Route, plane: string) {
  if (options.open || plane === 'site') return
  void call.user
  if (plane !== 'data') return
  void call.team
  if (!/^\/bots\/\{(bot_)?id\}/.test(path)) return
  const held = permissionsOn(call.bot, call.user)
  if (options.needs && !held.includes(options.needs)) throw new Failure(403, 'http.forbidden')
}

function unknownAddress(router: Router, pathname: string) {
  const control = planeOf(pathname) === 'control'
  return router.methodsAt(pathname).length > 0
    ? new Failure(405, control ? 'METHOD_NOT_ALLOWED' : 'http.method_not_allowed')
    : new Failure(404, control ? 'NOT_FOUND' : 'http.not_found')
}

/** Another site's page must not act with this user's cookie. */
function refuseForeignOrigin(request: IncomingMessage, method: string) {
  const { origin, host } = request.headers
  if (method === 'GET' || !origin || !host) return
  const port = (address: string) =>
    address.replace(/^https?:\/\//, '').replace(/^127\.0\.0\.1\b/, 'localhost')
  if (port(origin) !== port(host)) throw new Failure(403, 'CROSS_ORIGIN_REQUEST_FORBIDDEN')
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > BODY_LIMIT) throw new Failure(413, 'http.payload_too_large')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

function forced({ status = 500, body, headers }: Fault) {
  return typeof body === 'string' ? new Reply(status, body, headers) : json(body ?? {}, status, headers)
}

function toReply(result: unknown): Reply {
  if (result instanceof Reply) return result
  return result === undefined ? new Reply(204) : json(result)
}

function isEvents(result: unknown): result is AsyncIterator<object> {
  return typeof result === 'object' && result !== null && Symbol.asyncIterator in result
}

function send(response: ServerResponse, { status, body, headers }: Reply, own: Headers) {
  // A forced answer may carry a request id of its own.
  const length = body === undefined ? {} : { 'Content-Length': Buffer.byteLength(body) }
  response.writeHead(status, { ...own, ...length, ...headers })
  response.end(body)
}
