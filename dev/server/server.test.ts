/*
 * Checks a running server over real HTTP and WebSocket connections, from signing in to refusals,
 * tickets, event streams and the control address. One server, with two small routes added for
 * these tests, lasts for the whole run and is reseeded before each test. Tests call it with bare
 * requests, where cookies and headers matter, or through server.as, which brings a session along.
 */
import { once } from 'node:events'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import WebSocket from 'ws'
import { Failure } from './core/failure'
import { dataPlane, get, socket } from './core/route'
import { startTestServer } from './testing'
import { NORTHWIND } from './world/teams'

const testFamily = dataPlane(
  socket('/bots/{bot_id}/greeting', ({ user, bot }, line) => {
    line.send(`Hello ${user.displayName}, this is ${bot.displayName}`)
  }),
  get('/countdown', async function* ({ query }) {
    // With steps=2 this yields 2 and 1 and then fails; with steps=0 it fails before it has yielded
    // anything. The test of failing operations needs both cases.
    for (let left = Number(query.get('steps')); left > 0; left--) yield { type: 'step', left }
    throw new Failure(409, 'app.busy')
  }),
)

let server: Awaited<ReturnType<typeof startTestServer>>

beforeAll(async () => {
  server = await startTestServer({ families: [testFamily] })
})
afterAll(() => server.close())
beforeEach(() => server.control({ do: 'reseed' }))

const post = (path: string, body: unknown, headers = {}) =>
  fetch(server.url + path, {
    method: 'POST',
    body: JSON.stringify(body),
    headers: { 'Content-Type': 'application/json', ...headers },
  })

/**
 * Keeps the name=value part of each Set-Cookie and drops the attributes, such as HttpOnly, which
 * have no place in a Cookie header.
 */
const cookiesOf = (response: Response) =>
  response.headers
    .getSetCookie()
    .map((cookie) => cookie.split(';')[0])
    .join('; ')

test('a password opens a session, and signing out ends it', async () => {
  const refused = await post('/api/v1/auth/login', { email: 'elena@northwind.test', password: 'wrong' })
  expect(refused.status).toBe(401)
  expect(await refused.json()).toMatchObject({ code: 401, reason: 'INVALID_CREDENTIALS' })
  expect(refused.headers.getSetCookie()).toEqual([])

  const accepted = await post('/api/v1/auth/login', {
    username: 'elena',
    password: server.state.options.password,
  })
  expect(accepted.headers.getSetCookie()[0]).toContain('HttpOnly')
  const Cookie = cookiesOf(accepted)
  const me = () => fetch(`${server.url}/api/v1/users/me`, { headers: { Cookie } })
  expect((await me()).status).toBe(200)

  // The same cookie is sent again afterwards, so the 401 shows that the session ended at the
  // server, not merely that the client was told to forget it.
  await post('/api/v1/auth/logout', {}, { Cookie })
  expect((await me()).status).toBe(401)
})

test('a second factor stands between the password and the session', async () => {
  const first = await post('/api/v1/auth/login', {
    username: 'amara',
    password: server.state.options.password,
  })
  const { mfa_token } = (await first.json()) as { mfa_token: string }
  // Whatever cookies come with the first answer, they must not work as a session yet.
  const half = await fetch(`${server.url}/api/v1/users/me`, { headers: { Cookie: cookiesOf(first) } })
  expect(half.status).toBe(401)

  const { totp_code } = await server.control({ do: 'codes', user: 'amara' })
  // A wrong code does not use up the mfa_token: the right code is accepted with the same one
  // below.
  expect((await post('/api/v1/auth/verify-mfa', { mfa_token, totp_code: 'nope' })).status).toBe(400)
  const second = await post('/api/v1/auth/verify-mfa', { mfa_token, totp_code })
  const whole = await fetch(`${server.url}/api/v1/users/me`, { headers: { Cookie: cookiesOf(second) } })
  expect(whole.status).toBe(200)
})

// The first column only names the case in the title. Without a user, the request goes out with no
// cookie.
test.each([
  ['nobody', undefined, '/api/tavro/bots', 401, 'http.unauthorized'],
  ['a stranger to the team', 'priya', `/api/tavro/bots?team_id=${NORTHWIND}`, 403, 'TEAM_ACCESS_DENIED'],
  ['a member without a grant', 'tomas', '/api/tavro/bots/juno', 404, 'bot.not_found'],
  [
    'the owner, at an operation that the page never calls',
    'elena',
    '/api/tavro/users/me/channels/slack',
    501,
    'http.not_implemented',
  ],
])('%s is refused in the form of the data plane', async (_who, user, path, status, code) => {
  const caller = user ? server.as(user) : undefined
  // The address names the team here, so the usual header must not.
  const init =
    caller && path.includes('team_id') ? { Cookie: await sessionOf(caller.user.username) } : undefined
  // Nobody, and the address with a team_id, go through plain. The other rows use the caller, which
  // sends X-Team-ID along.
  const answer = init || !caller ? await plain(path, init) : await caller.call('GET', path)
  expect(answer.status).toBe(status)
  expect(answer.body).toMatchObject({ code, status, request_id: answer.headers.get('x-request-id') })
})

/**
 * Signs in with the password alone, so it suits only users without a second factor: for amara
 * these cookies would not open a session.
 */
async function sessionOf(username: string) {
  return cookiesOf(await post('/api/v1/auth/login', { username, password: server.state.options.password }))
}

/**
 * Parses the body as JSON whatever its content type, so a refusal in another form fails the test.
 */
async function plain(path: string, headers = {}) {
  const response = await fetch(server.url + path, { headers })
  return { status: response.status, headers: response.headers, body: (await response.json()) as unknown }
}

test('a ticket opens one WebSocket, and only where its user may go', async () => {
  const tomas = server.as('tomas')
  const ticket = async () => (await tomas.call<{ ticket: string }>('POST', '/api/v1/ws-tickets')).body.ticket
  const open = async (bot: string, value: string) => {
    const socket = new WebSocket(
      `${server.url.replace('http', 'ws')}/api/tavro/bots/${bot}/greeting?ticket=${value}`,
    )
    // once rejects when the socket emits an error, which ws does when the handshake is answered
    // with a status such as 401. The catch turns that into text, so open returns either the
    // greeting or the reason for the refusal.
    const [message] = (await once(socket, 'message').catch((error: Error) => [error.message])) as [
      object | string,
    ]
    return String(message)
  }
  const first = await ticket()
  expect(await open('mira', first)).toBe('Hello Tomás Silva, this is Mira')
  expect(await open('mira', first)).toContain('401')
  // Needs a fresh ticket: a spent one would give 401 before the missing grant could show as 404.
  expect(await open('juno', await ticket())).toContain('404')
})

test('an operation that fails on its way ends with an error event, an early one with a plain refusal', async () => {
  const elena = server.as('elena')
  const outcome = async (steps: number) => {
    const seen: unknown[] = []
    for await (const event of elena.events(`/api/tavro/countdown?steps=${steps}`)) seen.push(event)
    return seen
  }
  // Nothing has been sent yet, so the server can still answer with the status 409, and events
  // throws before its first event.
  await expect(outcome(0)).rejects.toThrow('409')
  const error = { type: 'error', code: 'app.busy', message: expect.any(String) as string }
  // The stream has already begun with a good status here, so the failure can only arrive as its
  // last event.
  expect(await outcome(2)).toEqual([
    { type: 'step', left: 2 },
    { type: 'step', left: 1 },
    expect.objectContaining(error),
  ])
})

test('another site can neither act with the session nor reach the control address', async () => {
  const Cookie = await sessionOf('elena')
  // The cookie belongs to a working session, so the 403 does not come from a missing sign-in,
  // which gives 401.
  const foreign = { Cookie, Origin: 'https://elsewhere.test' }
  expect((await post('/api/v1/teams', { name: 'X', slug: 'x' }, foreign)).status).toBe(403)
  expect((await post('/__control', { do: 'reseed' }, foreign)).status).toBe(403)
})

test('the control address bends the next call, then lets go', async () => {
  const elena = server.as('elena')
  const status = async () => (await elena.call('GET', '/api/v1/teams')).status
  await server.control({
    do: 'fail',
    call: 'GET /api/v1/teams',
    status: 503,
    body: { reason: 'LOGIN_DISABLED' },
  })
  // The array awaits the calls one after the other: the first uses up the planned failure, the
  // second gets through.
  expect([await status(), await status()]).toEqual([503, 200])

  // The connection drops only after the work is done. The second attempt shows it, as the slug is
  // already taken by the team from the first.
  await server.control({ do: 'fail', call: 'POST /api/v1/teams*', drop: 'after' })
  const name = { name: 'Southwind', slug: 'southwind' }
  await expect(elena.call('POST', '/api/v1/teams', name)).rejects.toThrow()
  expect((await elena.call('POST', '/api/v1/teams', name)).body).toMatchObject({ reason: 'TEAM_SLUG_TAKEN' })

  // The caller goes on sending the cookie it was made with, so its next call is refused.
  await server.control({ do: 'expire', user: 'elena' })
  expect(await status()).toBe(401)
})

test('the attention stream tells of what happens, and of nothing to others', async () => {
  const elena = server.as('elena')
  const seen: string[] = []
  for await (const event of elena.events('/api/tavro/users/me/attention/events')) {
    seen.push(event.type)
    // The commands wait for this event, so that the stream is surely listening when they take
    // effect.
    if (event.type === 'attention_ready') {
      // Goes first, so that an event leaking to Elena would arrive before her own and fail the
      // title check below.
      await server.control({ do: 'attention', session: 'What others charge small harbours' }) // Tomás's
      await server.control({ do: 'attention', session: 'Launch mail for the tide planner', kind: 'reply' })
    }
    if (event.type === 'session_attention') {
      expect(event).toMatchObject({ title: 'Launch mail for the tide planner', attention_kind: 'reply' })
      // Marks the chat as read up to the point that the event itself named, which brings the
      // session_read that ends the loop.
      const items = [{ session_id: event.session_id, unread: false, through: event.read_through }]
      await elena.call('PUT', '/api/tavro/users/me/read-state', { items })
    }
    // Leaving the loop also closes the stream. Without it the test would wait for further events
    // until it timed out.
    if (event.type === 'session_read') break
  }
  expect(seen).toEqual(['attention_ready', 'session_attention', 'session_read'])
})
