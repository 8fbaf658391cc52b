/*
 * Follows one support ticket from its creation to its closing, on a server that is reseeded before
 * each test. Each request is boiled down by outcome to a single word or number, so that a whole
 * course of events can be compared as one list.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { startTestServer } from './testing'

const TICKETS = '/api/v1/support/tickets'

let server: Awaited<ReturnType<typeof startTestServer>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())
beforeEach(() => server.control({ do: 'reseed' }))

async function outcome(user: string, method: string, path: string, body?: object) {
  const answer = await server
    .as(user)
    .call<{ reason?: string; ticket?: { status: string } }>(method, path, body)
  // A reason for refusal comes first, then the status of the ticket, and the HTTP status only when
  // the body has neither.
  return answer.body?.reason ?? answer.body?.ticket?.status ?? answer.status
}

test('a ticket is made once, stays in its team, and takes replies only while it is open', async () => {
  const written = { request_id: 'first', subject: 'Late', body: 'An hour' }
  const create = async () =>
    (await server.as('elena').call<{ ticket: { ticket_id: string } }>('POST', TICKETS, written)).body.ticket
      .ticket_id
  const path = `${TICKETS}/${await create()}`
  // The same request_id with the same content gives back the first ticket and makes no second one.
  expect(`${TICKETS}/${await create()}`).toBe(path)

  const reply = () =>
    outcome('tomas', 'POST', `${path}/messages`, { request_id: 'second', body: 'Same here' })
  // The order matters, as each call meets the state that the last one left. Reopening fails while
  // the ticket is open; a reply needs a reopening once it is resolved, and is refused for good
  // wording of its own once it is closed.
  expect([
    await outcome('elena', 'POST', TICKETS, { ...written, body: 'Two hours' }),
    await outcome('priya', 'GET', path),
    await outcome('elena', 'POST', `${path}:reopen`, {}),
    await outcome('elena', 'POST', `${path}:resolve`, {}),
    await reply(),
    await outcome('elena', 'POST', `${path}:confirm-resolved`, {}),
    await reply(),
  ]).toEqual([
    'SUPPORT_IDEMPOTENCY_PAYLOAD_MISMATCH',
    'SUPPORT_TICKET_NOT_FOUND',
    'SUPPORT_INVALID_STATUS_TRANSITION',
    'TICKET_STATUS_RESOLVED',
    'SUPPORT_REOPEN_REQUIRED',
    'TICKET_STATUS_CLOSED',
    'SUPPORT_TICKET_CLOSED',
  ])
})
