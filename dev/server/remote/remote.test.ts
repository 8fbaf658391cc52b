/*
 * Checks over real HTTP and WebSocket connections who is let through to a workspace's shell,
 * browser sessions and desktop. All tests share one server, started before the first and closed
 * after the last. They act as different members through server.as and compare the status, redirect
 * or close code that comes back.
 */
import { once } from 'node:events'
import { afterAll, beforeAll, expect, it } from 'vitest'
import WebSocket from 'ws'
import { startTestServer } from '../testing'
import { issueTicket } from '../world/accounts'
import { GATEWAY_PATH, tokenSubprotocol } from './gateway'

const MIRA = '/api/tavro/bots/mira/container'

let server: Awaited<ReturnType<typeof startTestServer>>
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

it('gives no shell, site or desktop to a member who may only chat and read', async () => {
  const tomas = server.as('tomas')
  // A refused handshake reaches the client as an error event whose message includes the HTTP
  // status.
  const [refusal] = await once(tomas.socket(`${MIRA}/terminal/ws`), 'error')
  expect(String(refusal)).toContain('403')
  for (const path of [
    'browser/sessions',
    'display/prepare',
    'display/webrtc/offer',
    'display/runtime-session',
  ]) {
    expect((await tomas.call('POST', `${MIRA}/${path}`, {})).status).toBe(403)
  }
})

it('offers no browser session on its own port, and launches none that was deleted', async () => {
  const elena = server.as('elena')
  const create = (port: number) =>
    elena.call<{ id: string; url: string }>('POST', `${MIRA}/browser/sessions`, { port, path: '/a?b' })
  expect((await create(server.port)).status).toBe(400)
  const { id, url } = (await create(3000)).body
  // The redirect is not followed, so its target can be read from the header.
  const launch = () => fetch(url, { redirect: 'manual' })
  expect((await launch()).headers.get('location')).toBe(`http://${id}.browser.localhost:${server.port}/a?b`)
  await elena.call('DELETE', `${MIRA}/browser/sessions/${id}`)
  expect((await launch()).status).toBe(404)
})

// Each row spoils one thing: the first alters the token for the right member, the second keeps the
// token but connects with another member's ticket.
it.each([
  ['another token', 'elena', 'x'],
  ['another member', 'tomas', ''],
])('closes the gateway to %s', async (_name, username, suffix) => {
  const { body } = await server
    .as('elena')
    .call<{ session_id: string; token: string }>('POST', `${MIRA}/display/runtime-session`)
  const { user, teamId } = server.as(username)
  const url = `ws://localhost:${server.port}${GATEWAY_PATH}${body.session_id}?ticket=${issueTicket(server.state, user.id, teamId)}`
  const [code] = await once(new WebSocket(url, tokenSubprotocol(body.token + suffix)), 'close')
  expect(code).toBe(1008)
})
