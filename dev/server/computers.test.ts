/*
 * Tests the real `RuntimeSession` against a running test server, from registering a computer to
 * losing it. `connect` registers one over HTTP, opens its line with the returned key and waits
 * until it stands. The tests then stop the line, cut it, or delete the registration, and compare
 * what the session reports with what the API answers. They share one server, so computers from
 * earlier tests may still be listed.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { RuntimeSession } from '../../src/main/remote-runtime/runtime-session'
import { startTestServer } from './testing'
import { botIds } from './world/bots'

let server: Awaited<ReturnType<typeof startTestServer>>
beforeAll(async () => void (server = await startTestServer()))
afterAll(() => server.close())

const RUNTIMES = '/api/tavro/users/me/runtimes'
const TARGETS = `/api/tavro/bots/${botIds.mira}/workspace-targets`

interface Runtime {
  id: string
  key: string
  team_id: string
  online: boolean
  hostname: string
}

/** Connects a computer of Elena's to the server. */
async function connect() {
  const elena = server.as('elena')
  const { body } = await elena.call<Runtime>('POST', RUNTIMES, { name: 'Studio' })
  const statuses: string[] = []
  const session = new RuntimeSession(
    {
      serverUrl: `${server.url}/api`,
      key: body.key,
      teamId: body.team_id,
      workspaceBase: '/',
      insecureLocalhost: true,
    },
    { onStatus: (status) => void statuses.push(status), warn() {} },
  )
  // Not awaited here: the promise lasts as long as the session, and the tests use it to see how
  // the session ends.
  const run = session.start()
  await vi.waitFor(() => expect(statuses).toContain('connected'))
  // Asks the server anew on each call. It searches by id because each `connect` registers another
  // computer named "Studio".
  const find = async () =>
    (await elena.call<Runtime[]>('GET', RUNTIMES)).body.find(({ id }) => id === body.id)
  return { elena, id: body.id, session, run, statuses, find }
}

it('lists a computer as online for as long as its line stands', async () => {
  const { session, run, find } = await connect()
  expect(await find()).toMatchObject({
    online: true,
    name: 'Studio',
    hostname: expect.stringMatching(/./) as string,
  })
  await session.stop()
  await run
  // The server may notice the closed line a little later than the client, so the state is polled.
  await vi.waitFor(async () => expect(await find()).toMatchObject({ online: false }))
})

it('comes back by itself after the line was cut', async () => {
  const { session, run, statuses } = await connect()
  await server.control({ do: 'drop', path: '/api/tavro/runtimes/connect' })
  // The whole history is compared, so the cut has to lead to exactly one new attempt that
  // succeeds; a further status would fail the match.
  await vi.waitFor(
    () => expect(statuses).toEqual(['connecting', 'connected', 'disconnected', 'connecting', 'connected']),
    { timeout: 5000 },
  )
  await session.stop()
  await run
})

it('lends a computer to a bot until it is taken back, and ends its line for good then', async () => {
  const { elena, id, run } = await connect()
  const { body: target } = await elena.call('PUT', `${TARGETS}/remotes/${id}`)
  expect(target).toMatchObject({ kind: 'remote', name: 'Studio', online: true, runtime_id: id })
  // Another user cannot lend out this computer and gets a 404, as if it did not exist.
  const refused = await server.as('amara').call('PUT', `${TARGETS}/remotes/${id}`)
  expect(refused.status).toBe(404)

  // The expectation is attached before the deletion. Otherwise `run` could reject while nobody
  // handles it, which Node reports as an unhandled rejection.
  const refusal = expect(run).rejects.toThrow('does not accept the key')
  await elena.call('DELETE', `${RUNTIMES}/${id}`)
  await refusal
  // `toMatchObject` also compares the length of arrays, so this proves that the lent computer is
  // gone and only the native target remains.
  expect((await elena.call('GET', TARGETS)).body).toMatchObject({ targets: [{ kind: 'native' }] })
  expect((await elena.call('GET', '/api/tavro/users/me/computer-access')).body).toEqual({ grants: [] })
})
