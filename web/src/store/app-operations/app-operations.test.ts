/*
 * Drives the app operations store through a simulated world of requests, streams, timers and
 * toasts, and checks what the user is told at the end. A test starts an operation with started,
 * feeds or ends its stream, moves the time on, then reads the record, the toasts or the requests.
 * The first half covers outcomes that arrive on the stream. The describe block covers streams or
 * requests that break, where the outcome has to be read off the polled app list, or stays unknown.
 */
import type { AppInstallation } from '@tavro/sdk'
import { describe, expect, it, vi } from 'vitest'
import { currentTeamId } from '@/lib/api-client'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import { operationsWorld, OWN_REQUEST } from '../operations.fixtures'
import { type AppOperationInput, useAppOperationsStore } from '.'

const LIST = 'GET /bots/mira/apps'
/**
 * One minute past the ten minutes of polling, which also leaves room for a last poll that hangs
 * for its 30 seconds.
 */
const DEADLINE_MS = 11 * 60_000
const target = { registryId: 'tavro', appId: 'sheets' }
/**
 * The revision asked for is "new" while listed defaults to "old", so an unchanged entry never
 * looks like a finished install.
 */
const INSTALL = { action: 'install', install: { ...target, revision: 'new' } } as const
const RELEASE = { action: 'update' as const, update: { release: true, dependencies: [] } }
const TOOL = { action: 'update' as const, update: { release: false, dependencies: ['python'] } }
const REMOVE = { action: 'remove' } as const

/**
 * The overrides come last. A request such as REMOVE replaces the action but leaves the install
 * field in place, so the action alone decides what runs.
 */
const input = (more: Partial<AppOperationInput> = {}): AppOperationInput => ({
  ...target,
  ...INSTALL,
  botId: 'mira',
  installationId: 'one',
  name: 'Sheets',
  ...more,
})
/**
 * An override given as undefined still overwrites the default, which is how a case below takes the
 * installation_id away.
 */
const listed = (more: AppInstallation = {}): AppInstallation => ({
  registry_id: 'tavro',
  app_id: 'sheets',
  installation_id: 'one',
  status: 'installed',
  revision: 'old',
  ...more,
})
/**
 * The extra fields land on the dependency's record, not on the app's entry, so a request_id given
 * here speaks for the tool alone.
 */
const withPython = (installed_version: string, more = {}) =>
  listed({
    dependencies: [{ id: 'python', dependency: { status: 'installed', installed_version, ...more } }],
  })

/**
 * Preparation comes before the start because the operation takes its "before" picture from the
 * query cache, and its first request needs its answer in place.
 */
async function started(
  more?: Partial<AppOperationInput>,
  prepare?: (world: Awaited<ReturnType<typeof operationsWorld>>) => void,
) {
  const world = await operationsWorld()
  prepare?.(world)
  const store = useAppOperationsStore()
  return { ...world, store, operation: store.start(input(more)).operation! }
}

it('runs one operation for each bot', async () => {
  const { store, operation, requests, pass } = await started()
  // The same bot and app give the same key, so the running record comes back. Another app on that
  // bot is refused as busy, another bot may start, and an empty bot id is invalid. Two requests
  // therefore go out for four calls.
  expect(store.start(input())).toEqual({ kind: 'running', operation })
  expect(store.start(input({ appId: 'other' }))).toEqual({ kind: 'busy', operation })
  expect(store.start(input({ botId: 'atlas' })).kind).toBe('started')
  expect(store.start(input({ botId: '' })).kind).toBe('invalid')
  await pass()
  expect(requests.map(({ call }) => call)).toEqual(['POST /bots/mira/apps', 'POST /bots/atlas/apps'])
})

it.each([
  [{ type: 'done', status: 'installed' }, [], 1],
  [{ type: 'done', status: 'partial' }, ['warning: Sheets installed, some items need attention'], 0],
  [{ type: 'error', message: 'no' }, ['error: Sheets: operation failed'], 0],
])('announces %o when it ends unwatched, or hands a plain success over', async (event, expected, handed) => {
  // The callback stands in for the success toast alone. A partial result or an error still shows
  // its toast and leaves the callback uncalled.
  const onBackgroundDone = vi.fn()
  const { store, send, endStream, toasts } = await started({ onBackgroundDone })
  await send(event)
  await endStream()
  expect(toasts).toEqual(expected)
  expect(onBackgroundDone).toHaveBeenCalledTimes(handed)
  expect(store.operations.size).toBe(0)
})

it.each([
  [TOOL, 'failed', 'installed', 'warning: Sheets: update incomplete'],
  [TOOL, 'updated', 'installed', 'success: Sheets updated'],
  [REMOVE, 'failed', 'removed', 'warning: Sheets: uninstall incomplete'],
  [REMOVE, 'kept', 'partial', 'warning: Sheets: uninstall incomplete'],
  [REMOVE, 'removed', 'removed', 'success: Sheets uninstalled'],
])(
  'tells the truth about %o whose step is %s and whose result is %s',
  async (request, step, status, toast) => {
    // The final status does not settle the wording by itself: a failed step turns "installed" into
    // an incomplete update, and a partial removal is incomplete even where no step has failed.
    const { send, endStream, toasts } = await started(request)
    await send(
      { type: 'step_done', kind: 'dependency', id: 'python', status: step },
      { type: 'done', status },
    )
    await endStream()
    expect(toasts).toEqual([toast])
  },
)

it('has the list read again when the stream is lost before its first event', async () => {
  const { queryCache, endStream } = await started()
  // The spy is set before the stream ends, since the list is invalidated as soon as the loss is
  // noticed, ahead of the first poll.
  const invalidate = vi.spyOn(queryCache, 'invalidateQueries')
  await endStream()
  expect(invalidate).toHaveBeenCalledWith({ key: ['bot-apps', 'mira'] })
})

it('reads a flood in turns, without losing a line or tearing a character', async () => {
  const { store, operation, send, pass } = await started()
  store.view(operation.key, 'dialog')
  // A line holds 60 characters of three bytes each, so chunk borders can fall inside a character.
  // 1500 lines stay under the limit of 2000, so a missing one would be a real loss.
  const texts = Array.from({ length: 1500 }, (_, line) => `${'展開中'.repeat(20)} ${line}`)
  const timers = vi.spyOn(globalThis, 'setTimeout')
  await send(...texts.map((data) => ({ type: 'log', stream: 'stdout', data })))
  await pass(1000)
  // Timers without a delay are the pauses in which the reader lets other work run; more than five
  // shows that the flood was not handled in one go.
  expect(timers.mock.calls.filter(([, delay]) => !delay).length).toBeGreaterThan(5)
  expect(operation.lines.map(({ data }) => data)).toEqual(texts)
})

it('keeps a watched failure for its dialog, and retries it with an empty log', async () => {
  const { store, operation, send, endStream, toasts } = await started()
  store.view(operation.key, 'dialog')
  // The log event has no data and must become an empty line. The error has both a raw message and
  // a code, and the text for the code is what the record ends up with.
  await send({ type: 'log', stream: 'stdout' }, { type: 'error', message: 'raw', code: 'app.busy' })
  await endStream()
  expect(operation).toMatchObject({
    status: 'error',
    error: 'Another operation on this App is in progress.',
    lines: [{ data: '' }],
  })
  expect(store.retry(operation.key)).toBe(true)
  // A retry reuses the same record, so what the failed run left behind has to be gone before the
  // second run writes to it.
  expect(operation).toMatchObject({ status: 'running', error: '', lines: [] })
  await send({ type: 'done', status: 'installed' })
  await endStream()
  expect(store.retry(operation.key)).toBe(false)
  // A watched operation stays on record after its end until its last viewer leaves; it then goes
  // without a toast, as the outcome was already seen.
  store.unview(operation.key, 'dialog')
  expect([toasts, store.operations.size]).toEqual([[], 0])
})

it('refreshes the lists when the dialog closes between the outcome and the end of the stream', async () => {
  const { store, operation, send, queryCache } = await started()
  const invalidate = vi.spyOn(queryCache, 'invalidateQueries')
  store.view(operation.key, 'dialog')
  await send({ type: 'done', status: 'installed' })
  // The record is already done but its stream is still open. Closing the dialog at this point must
  // not lose the refresh.
  store.unview(operation.key, 'dialog')
  expect(invalidate).toHaveBeenCalledWith({ key: ['bot-apps', 'mira'] })
})

it('keeps the last 2000 lines', async () => {
  const { operation, send, pass } = await started()
  await send(
    ...Array.from({ length: 4500 }, (_, line) => ({ type: 'log', stream: 'stdout', data: `${line}` })),
  )
  await pass(100)
  // 4500 lines less the 2000 kept drops 0 to 2499, so the first one left is 2500.
  expect([operation.lines.length, operation.lines[0]?.data, operation.lines.at(-1)?.data]).toEqual([
    2000,
    '2500',
    '4499',
  ])
})

it('fails at once when the server refuses', async () => {
  const { operation, requests, pass } = await started(
    {},
    ({ answers }) => (answers['POST /bots/mira/apps'] = 409),
  )
  // Ten seconds would hold three polls. A single request shows that a refusal ends the operation
  // without asking the list.
  await pass(10_000)
  expect([operation.status, requests.length]).toEqual(['error', 1])
})

describe('without an outcome from the stream', () => {
  const UNKNOWN = 'warning: Result not confirmed'
  const FAILED = 'error: Sheets: operation failed'

  it.each([
    ['the release is there', INSTALL, listed({ revision: 'new' }), 'success: Sheets installed'],
    ['the old release is still there', INSTALL, listed(), UNKNOWN],
    ['the app is only discovered', INSTALL, listed({ installation_id: undefined, revision: 'new' }), UNKNOWN],
    ['the install never ends', INSTALL, listed({ status: 'installing', revision: 'new' }), UNKNOWN],
    ['this request failed', INSTALL, listed({ status: 'failed', request_id: OWN_REQUEST }), FAILED],
    [
      'another request failed',
      INSTALL,
      listed({ status: 'failed', revision: 'new', request_id: 'other' }),
      UNKNOWN,
    ],
    ['the release moved', RELEASE, listed({ revision: 'new' }), 'success: Sheets updated'],
    ['the release did not move', RELEASE, listed(), UNKNOWN],
    ['the tool moved', TOOL, withPython('1.3'), 'success: Sheets updated'],
    ['the tool did not move', TOOL, withPython('1.2'), UNKNOWN],
    ['another request moved the tool', TOOL, withPython('1.3', { request_id: 'other' }), UNKNOWN],
    ['the app is gone', REMOVE, undefined, 'success: Sheets uninstalled'],
    ['the app is still there', REMOVE, listed(), UNKNOWN],
    ['this removal failed', REMOVE, listed({ status: 'failed', request_id: OWN_REQUEST }), FAILED],
  ])('tells only what the list proves: %s', async (_, request, entry, expected) => {
    const world = await started(request, ({ queryCache, answers }) => {
      // The cache holds revision "old" and python 1.2 as the state before the request; the polled
      // entry is measured against these.
      queryCache.setQueryData(['bot-apps', 'mira'], { items: [withPython('1.2')] })
      answers[LIST] = { items: entry ? [entry] : [] }
    })
    await world.endStream()
    await world.pass(DEADLINE_MS)
    expect(world.toasts).toEqual([expected])
    // Even an unknown result must free the bot for its next operation.
    expect(world.store.runningFor('mira')).toBeUndefined()
  })

  it('gives up a request that has never reached the server, so that it can be made again', async () => {
    const { store, operation, pass, answers } = await started({}, (world) => {
      world.answers['POST /bots/mira/apps'] = 'lost'
      world.answers[LIST] = 'lost'
    })
    store.view(operation.key, 'dialog')
    // Polls that fail do not count as quiet, so a minute without a network leaves the operation
    // running.
    await pass(60_000)
    expect(operation.status).toBe('running')
    answers[LIST] = { items: [] }
    // Once the list can be read and shows nothing, three polls at three-second intervals fit into
    // these ten seconds and end the wait.
    await pass(10_000)
    expect(operation).toMatchObject({ status: 'error', error: expect.stringMatching(/^Network connection/) })
    expect(store.retry(operation.key)).toBe(true)
  })

  it('does not take a failed poll for a removal', async () => {
    const { toasts, pass } = await started(REMOVE, ({ answers }) => {
      answers['DELETE /bots/mira/apps/one'] = 'lost'
      // A 503 says nothing about the app. Read as an empty list, it would announce an uninstall
      // that nobody has confirmed.
      answers[LIST] = 503
    })
    await pass(DEADLINE_MS)
    expect(toasts).toEqual([UNKNOWN])
  })

  it('polls in its own team after a switch, and stops silently at sign-out', async () => {
    const { send, pass, requests, toasts, store } = await started()
    currentTeamId.value = 'team-b'
    // Polling follows this event without a call to endStream: a step of an unknown kind leaves the
    // operation without an outcome from its stream.
    await send({ type: 'step', kind: 'unheard-of', id: 'x' })
    await pass(6000)
    notifyAuthSessionCleared('logout')
    await pass(DEADLINE_MS)
    // Six seconds give two polls, both for the team the operation began in, and none follow in the
    // eleven minutes after sign-out.
    expect(requests.filter(({ call }) => call === LIST).map(({ team }) => team)).toEqual(['team-a', 'team-a'])
    expect([toasts, store.operations.size]).toEqual([[], 0])
  })
})
