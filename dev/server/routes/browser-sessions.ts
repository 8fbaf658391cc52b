/*
 * Lets a user open a port in the browser under a host name of its own. The data plane creates,
 * renews and ends sessions; the launch route redirects to a host whose first label is the session
 * id, and the guest routes there forward requests and sockets to the session's port. All of them
 * share one map, and expired sessions are dropped when it is read through `liveSessions`.
 */
import { randomBytes } from 'node:crypto'
import type { Call } from '../core/call'
import { Failure, invalidField } from '../core/failure'
import { redirect } from '../core/reply'
import { controlPlane, dataPlane, del, get, type Method, post, type Route, site, socket } from '../core/route'
import { liveSlice, type State } from '../core/state'
import { forwardRequest, forwardSocket, notice } from '../remote/proxy'

interface BrowserSession {
  botId: string
  userId: string
  port: number
  path: string
  expiresAt: number
}

const LIFETIME_MS = 10 * 60_000
/**
 * The host pattern must fit the ids made below: 16 random bytes written as 32 lowercase hex
 * digits.
 */
const GUEST = { host: /^[0-9a-f]{32}\.browser\.localhost$/, open: true }
const METHODS: Method[] = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS']
const CLOSE_POLICY_VIOLATION = 1008

const sessions = liveSlice(() => new Map<string, BrowserSession>())

/**
 * No timer ends a session; it is removed at the first read after its time. Deleting from a Map
 * while looping over it is allowed.
 */
function liveSessions(state: State) {
  const all = sessions(state)
  for (const [id, { expiresAt }] of all) if (expiresAt <= Date.now()) all.delete(id)
  return all
}

/**
 * A session of another bot or user gets the same 404 as an unknown id, so the answer doesn't tell
 * that it exists.
 */
function ownSession({ state, params, bot, user }: Call) {
  const session = liveSessions(state).get(params.session_id ?? '')
  if (session?.botId !== bot.id || session.userId !== user.id)
    throw new Failure(404, 'browser.session_not_found')
  return session
}

function renew(session: BrowserSession) {
  // Counts from now and doesn't add to the time left: a keepalive after 4 minutes moves the end to
  // minute 14. Forwarded traffic doesn't renew a session.
  session.expiresAt = Date.now() + LIFETIME_MS
  return new Date(session.expiresAt).toISOString()
}

const ownPort = (call: Call) => call.request.socket.localPort
const guestSession = (call: Call) => liveSessions(call.state).get(call.header('host').split('.')[0] ?? '')
const sessionEnded = () => notice(404, 'This browser session has ended.')

const guestRoute = (method: Method): Route => ({
  method,
  path: '/{path...}',
  options: GUEST,
  handler(call: Call) {
    // Looked up for each request, so an ended session stops forwarding with the next one.
    const session = guestSession(call)
    return session ? forwardRequest(call, session.port) : sessionEnded()
  },
})

export default [
  dataPlane(
    post('/bots/{bot_id}/container/browser/sessions', { needs: 'manage' }, (call) => {
      const { port, path } = call.body('port', 'path')
      // This server is no site of the workspace: a guest must not reach its API under the guest's own origin.
      if (!Number.isInteger(port) || port < 1 || port > 65535 || port === ownPort(call))
        throw invalidField('port')
      // The path goes into a redirect address, so it must start with a slash and hold only visible
      // ASCII: `/a%20b` passes, `/a b` doesn't.
      if (!/^\/[!-~]*$/.test(path)) throw invalidField('path')
      const id = randomBytes(16).toString('hex')
      // An `expiresAt` of 0 counts as expired; `renew` sets the real time in the return below,
      // before any other request can read the map.
      const session = { botId: call.bot.id, userId: call.user.id, port, path, expiresAt: 0 }
      sessions(call.state).set(id, session)
      const url = `http://${call.header('host')}/api/v1/browser-sessions/${id}/launch`
      return { id, url, expires_at: renew(session) }
    }),
    post('/bots/{bot_id}/container/browser/sessions/{session_id}/keepalive', { needs: 'manage' }, (call) => ({
      expires_at: renew(ownSession(call)),
    })),
    del('/bots/{bot_id}/container/browser/sessions/{session_id}', { needs: 'manage' }, (call) => {
      // Called for its check: it throws unless the session belongs to this bot and user, before
      // anything is deleted.
      ownSession(call)
      sessions(call.state).delete(call.params.session_id)
    }),
  ),
  controlPlane(
    // A frame in the desktop window brings no cookie: the id is the secret.
    get('/browser-sessions/{session_id}/launch', { open: true }, (call) => {
      const id = call.params.session_id
      const session = liveSessions(call.state).get(id)
      return session
        ? redirect(`http://${id}.browser.localhost:${ownPort(call)}${session.path}`)
        : sessionEnded()
    }),
  ),
  site(
    ...METHODS.map(guestRoute),
    socket('/{path...}', GUEST, (call, line) => {
      // An open socket can't be answered with the notice page, so it is closed with a code
      // instead.
      const session = guestSession(call)
      if (session) forwardSocket(call, line, session.port)
      else line.close(CLOSE_POLICY_VIOLATION)
    }),
  ),
]

export const commands = {
  /** The ports of the open browser sessions; `{"expire": true}` ends them all first. */
  'browser-sessions': ({ expire }: { expire?: boolean }, state: State) => {
    if (expire) sessions(state).clear()
    return { ports: [...liveSessions(state).values()].map(({ port }) => port) }
  },
}
