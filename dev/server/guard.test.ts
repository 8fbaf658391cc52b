/*
 * Tests what the server refuses before any feature comes into play: foreign host names, malformed
 * addresses, and sign-ins without the password. The first tests share a test server and send raw
 * requests to it, both plain and as upgrades, because the two take different ways through the
 * code. The last two start a server of their own with `startServer`, since they test how it
 * behaves without the control address and on both loopback addresses.
 */
import { once } from 'node:events'
import { createServer, request } from 'node:http'
import { networkInterfaces } from 'node:os'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startServer } from './index'
import { startTestServer } from './testing'
import { issueTicket } from './world/accounts'
import { botIds } from './world/bots'
import { lastCode } from './world/signin'

let server: Awaited<ReturnType<typeof startTestServer>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

const UPGRADE = {
  Connection: 'Upgrade',
  Upgrade: 'websocket',
  'Sec-WebSocket-Version': '13',
  'Sec-WebSocket-Key': Buffer.alloc(16).toString('base64'),
}

/** Uses `request`, since `fetch` can't send another Host and would normalise the path. */
const statusOf = (path: string, headers: Record<string, string> = {}) =>
  new Promise((resolve, reject) => {
    const asked = request({ host: '127.0.0.1', port: server.port, path, headers, agent: false })
    // `resume` throws the body away, so that the connection can end, and returns the response
    // itself.
    asked.on('response', (response) => resolve(response.resume().statusCode))
    // Node reports a 101 by this event and not by `response`. A refused upgrade arrives as an
    // ordinary response, so both listeners are needed.
    asked.on('upgrade', (response, line) => {
      line.destroy()
      resolve(response.statusCode)
    })
    asked.on('error', reject).end()
  })

// The third name is accepted as a host below `localhost`, but finds no such route there, hence 404
// and not 403. The last three merely contain an accepted name, which a check by prefix or suffix
// would let through.
test.each([
  ['localhost', 200, 101],
  ['127.0.0.1', 200, 101],
  ['a1.browser.localhost', 404, 404],
  ['evil.test', 403, 403],
  ['localhost.evil.test', 403, 403],
  ['127.0.0.1.evil.test', 403, 403],
  ['evillocalhost', 403, 403],
])('the host %s gets %i for a request and %i for an upgrade', async (name, plain, upgraded) => {
  // The origin always fits the host, so a 403 can't come from the check for foreign origins.
  const headers = { Host: `${name}:${server.port}`, Origin: `http://${name}:${server.port}` }
  const { user, teamId } = server.as('elena')
  // A ticket admits once, so each row gets a new one.
  const chat = `/api/tavro/bots/${botIds.mira}/web/ws?ticket=${issueTicket(server.state, user.id, teamId)}`
  expect(await statusOf('/api/ping', headers)).toBe(plain)
  expect(await statusOf(chat, { ...headers, ...UPGRADE })).toBe(upgraded)
})

test.each(['//', '//[', '/\\', '*'])('the address %s is refused, and the server lives on', async (path) => {
  expect(await statusOf(path)).toBe(400)
  // An upgrade is handled outside `answer`, so a malformed address has to be caught there
  // separately.
  expect(await statusOf(path, UPGRADE)).toBe(400)
  expect(await statusOf('/api/ping')).toBe(200)
})

test('outside tests there is no control address, and no session without the password', async () => {
  // No password is given, so this server makes one at random; the password of the shared test
  // server must not open it.
  const real = await startServer({ quiet: true })
  const email = 'elena@northwind.test'
  const call = async (path: string, body?: object) => {
    const init = body && {
      method: 'POST',
      body: body instanceof URLSearchParams ? body : JSON.stringify(body),
    }
    const response = await fetch(real.url + path, { redirect: 'manual', ...init })
    // A session can come in two ways: as a cookie, or as a token in the address of a redirect. The
    // redirect is therefore not followed but read.
    const leadsToSession = response.headers.get('location')?.includes('handoff_token') ?? false
    return { status: response.status, admits: response.headers.has('set-cookie') || leadsToSession }
  }
  const callback = '/api/v1/auth/oauth/github/callback'
  const desktop = `${callback}?return_to=tavro-cloud://auth/callback&desktop_challenge=x`
  const form = (password: string) => new URLSearchParams({ as: email, password })

  expect((await call('/__control', { do: 'calls' })).status).toBe(404)
  await call('/api/v1/auth/email-code/send', { email })
  const attempts = [
    await call('/api/v1/auth/login', { email, password: server.state.options.password }),
    await call('/api/v1/auth/email-code/verify', { email, code: lastCode(real.state, email) ?? '000000' }),
    await call('/api/v1/auth/oauth/google/one-tap', { credential: email }),
    await call(`${callback}?as=${email}`),
    await call(`${desktop}&as=${email}`),
    await call(callback, form('a guess')),
    await call(desktop, form('')),
  ]
  // Compares whole lists, so that a failure shows which attempt got in.
  expect(attempts.map(({ admits }) => admits)).toEqual(attempts.map(() => false))
  // The same form with the right password does get in, which proves that the attempts above failed
  // for their password and not for their shape.
  expect((await call(callback, form(real.state.options.password))).admits).toBe(true)
  await real.close()
})

const hasIpv6 = Object.values(networkInterfaces()).some((all) =>
  all?.some(({ address }) => address === '::1'),
)

// A port that is free on the one address may by chance be in use on the other.
test.runIf(hasIpv6)('no other program can answer for localhost on its port', { retry: 3 }, async () => {
  const real = await startServer({ quiet: true, ipv6: true })
  const stranger = createServer().listen(real.port, '::1')
  // `once` rejects when the emitter reports an error while it waits, so the failed `listen`
  // arrives here as a rejection.
  await expect(once(stranger, 'listening')).rejects.toMatchObject({ code: 'EADDRINUSE' })
  await real.close()
})
