/*
 * Takes one HTTP request from its address check to the end of its answer. `answer` first settles
 * who replies: a matched route, the control address or the page's files. Operations go on to
 * `answerOperation`, which logs the call, applies an armed fault, reads the body, admits the
 * caller, runs the handler and writes its result as JSON, a stream or events. Refusals are thrown
 * as `Failure` and turned into an error body in `answer`, as long as no headers have gone out.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { permissionsOn } from '../world/bots'
import { Call } from './call'
import { control } from './control'
import type { Desk, LoggedCall } from './desk'
import { writeEvents } from './events'
import { Failure, failureBody } from './failure'
import type { Fault } from './faults'
import { ownUrl, refuseForeignOrigin } from './origin'
import { servePage } from './page'
import { type Headers, json, Reply, StreamedReply } from './reply'
import type { Handler, Plane, Route } from './route'
import { isGuestHost, type Match, planeOf, type Router } from './router'

const KEPT_CALLS = 500
const KEPT_BODY = 20_000
/**
 * 1 GiB; a body of exactly this size still passes.
 */
const BODY_LIMIT = 1024 ** 3

/** Answers one HTTP request: the page's files, the control address, or an operation of the two APIs. */
export async function answer(desk: Desk, request: IncomingMessage, response: ServerResponse) {
  const requestId = randomUUID()
  const headers: Headers = { 'X-Request-ID': requestId }
  const { method = 'GET' } = request
  // Taken from the raw request outside the `try`, so that the `catch` can name the path even when
  // `ownUrl` refuses the address.
  const [path = ''] = (request.url ?? '').split('?')
  try {
    const url = ownUrl(request)
    refuseForeignOrigin(request)
    const match = desk.router.match(method, url.pathname, request.headers.host)
    if (!match && !isGuestHost(request.headers.host)) {
      // `return await` keeps a rejection inside this `try`; a bare `return` would let it escape
      // the `catch`.
      if (desk.isControllable && url.pathname === '/__control') return await control(desk, request, response)
      const isPage = method === 'GET' && !url.pathname.startsWith('/api/')
      if (isPage) return await servePage(desk.page, url.pathname, response, headers)
    }
    await answerOperation(desk, request, response, { match, url, method, requestId, headers })
  } catch (error) {
    if (!(error instanceof Failure)) desk.state.log(`${method} ${path} failed: ${(error as Error).stack}`)
    // The status can't change any more once headers are out, so cutting the connection is the only
    // way left to show the failure.
    if (response.headersSent) return void response.destroy()
    const failure = error instanceof Failure ? error : new Failure(500, 'internal')
    const form = planeOf(path) === 'control' ? 'control' : 'data'
    send(response, json(failureBody(failure, form, requestId), failure.status), headers)
  }
}

interface Incoming {
  match: Match | undefined
  url: URL
  method: string
  requestId: string
  headers: Headers
}

async function answerOperation(
  desk: Desk,
  request: IncomingMessage,
  response: ServerResponse,
  { match, url, method, requestId, headers }: Incoming,
) {
  const gone = new AbortController()
  response.on('close', () => gone.abort())
  const logged = logCall(desk, request, url)
  // A dropped call never reaches `finish`, so its logged status stays 0.
  response.on('finish', () => (logged.status = response.statusCode))

  // Comes before the check for a match, so a fault can also answer an address that has no route.
  const fault = desk.faults.take(method, url.pathname)
  if (fault?.delay) await desk.faults.wait(fault)
  const raw = await readBody(request)
  logged.body = raw.subarray(0, KEPT_BODY).toString('utf8')
  // This wins over a forced `status`, while a forced `status` wins over `drop: 'after'`.
  if (fault?.drop === 'before') return void response.destroy()
  if (fault?.status) return send(response, forcedAnswer(fault), headers)

  if (!match) throw unknownAddress(desk.router, url.pathname, request.headers.host)
  const { route, plane, params } = match
  const call = new Call({
    state: desk.state,
    request,
    requestId,
    url,
    plane,
    params,
    raw,
    signal: gone.signal,
  })
  admit(call, route, plane)
  const result = await (route.handler as Handler)(call)
  // The handler's changes stand although the caller sees no answer. An event generator hasn't
  // begun yet: its code runs only from the first `next()`.
  if (fault?.drop === 'after') return void response.destroy()
  if (isEvents(result)) return writeEvents(desk, call, response, result, headers)
  // Must come before `toReply`, which would pass it through as a `Reply` without a body.
  if (result instanceof StreamedReply) {
    response.writeHead(result.status, result.headers).flushHeaders()
    result.stream.on('error', () => response.destroy()).pipe(response)
    return
  }
  send(response, toReply(result), headers)
}

/** Refuses a call whose user, team, bot or permission is missing. */
export function admit(call: Call, { path, options }: Route, plane: Plane) {
  if (options.open || plane === 'site') return
  // Read only for the refusal that a missing session causes.
  void call.user
  if (plane === 'control') return
  void call.team
  // Tests the route's template, not the requested path, so `/bots/name-availability` needs no bot.
  if (!/^\/bots\/\{(bot_)?id\}/.test(path)) return
  const held = permissionsOn(call.bot, call.user)
  if (options.needs && !held.includes(options.needs)) throw new Failure(403, 'http.forbidden')
}

function logCall(
  { calls }: Desk,
  { method = 'GET', headers }: IncomingMessage,
  { pathname, search }: URL,
): LoggedCall {
  // The entry is shared: `answerOperation` fills in body and status later. The cookie is blanked
  // in a copy of the headers, as the request itself still needs it.
  const logged = {
    method,
    path: pathname,
    query: search,
    headers: { ...headers, cookie: undefined },
    body: '',
    status: 0,
  }
  calls.push(logged)
  if (calls.length > KEPT_CALLS) calls.shift()
  return logged
}

function unknownAddress(router: Router, pathname: string, host?: string) {
  const control = planeOf(pathname) === 'control'
  return router.methodsAt(pathname, host).length > 0
    ? new Failure(405, control ? 'METHOD_NOT_ALLOWED' : 'http.method_not_allowed')
    : new Failure(404, control ? 'NOT_FOUND' : 'http.not_found')
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    // Checked per chunk, so an oversized body is refused before all of it is in memory.
    if (size > BODY_LIMIT) throw new Failure(413, 'http.payload_too_large')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

function forcedAnswer({ status = 500, body, headers }: Fault) {
  return typeof body === 'string' ? new Reply(status, body, headers) : json(body ?? {}, status, headers)
}

function toReply(result: unknown): Reply {
  if (result instanceof Reply) return result
  // Only `undefined` means 204; `null` is sent as JSON with status 200.
  return result === undefined ? new Reply(204) : json(result)
}

function isEvents(result: unknown): result is AsyncIterator<object> {
  return typeof result === 'object' && result !== null && Symbol.asyncIterator in result
}

function send(response: ServerResponse, { status, body, headers }: Reply, own: Headers) {
  // Counts bytes, not characters: "é" has length 1 but takes 2 bytes.
  const length = body === undefined ? undefined : { 'Content-Length': String(Buffer.byteLength(body)) }
  // A forced answer may carry a request id of its own.
  response.writeHead(status, { ...own, ...length, ...headers })
  response.end(body)
}
