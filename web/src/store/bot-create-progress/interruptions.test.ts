// @vitest-environment node
/** Interrupts a creation at every point, against the stand-in server. */
import { PiniaColada } from '@pinia/colada'
import { createPinia, disposePinia, type Pinia } from 'pinia'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter, routerKey } from 'vue-router'
import { settingsOf } from '@dev/server/routes/bot-settings'
import { startTestServer } from '@dev/server/testing'
import { openSession, people } from '@dev/server/world/accounts'
import { agentsOf } from '@dev/server/world/agents'
import { bots } from '@dev/server/world/bots'
import { NORTHWIND } from '@dev/server/world/teams'
import { i18nReady } from '@/i18n'
import { currentTeamId, resetUnauthorizedNotice, setupApiClient } from '@/lib/api-client'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import type { BotCreateStartOptions } from '@/lib/created-bot-session'
import { useBotCreateProgressStore } from './index'

// A window for the page's code, beside Node's own network.
await vi.hoisted(async () => {
  // Hoisted code runs ahead of the static imports, so happy-dom has to be loaded with a dynamic
  // import. A module that looks for the document or the storage while it loads then finds these
  // globals.
  const window = new (await import('happy-dom')).Window({ url: 'http://localhost' })
  const { document, localStorage, sessionStorage, CustomEvent, Storage, StorageEvent } = window
  Object.assign(globalThis, {
    window,
    document,
    localStorage,
    sessionStorage,
    CustomEvent,
    Storage,
    StorageEvent,
  })
  // Where Node has a navigator of its own, it is a getter without a setter: Object.assign would
  // throw on it, while redefining the property works.
  Object.defineProperty(globalThis, 'navigator', { value: window.navigator, configurable: true })
})
vi.mock('@vueuse/core', async (original) => ({
  ...(await original<object>()),
  // The wait between two status reads, 2000 ms in workspace.ts, shrinks to 5 ms whatever is asked
  // for. The polling budget is measured with Date.now and stays as it is.
  promiseTimeout: () => new Promise((resolve) => setTimeout(resolve, 5)),
}))

const BOTS = '/api/tavro/bots'
const payload = { name: 'neko', display_name: 'Neko' }

let server: Awaited<ReturnType<typeof startTestServer>>
let pinia: Pinia
let store: ReturnType<typeof useBotCreateProgressStore>
let options: BotCreateStartOptions
/**
 * Read anew for each request, so a later signIn takes effect without setting up the client again.
 */
let cookie = ''
/** Runs when the server has answered a call, before the page hears of it. */
let onAnswer: (call: string) => void

/** The type of the event after which the stream of a creation breaks. */
let cutAfter: string | undefined

/** Cut here, not by the server: a connection that breaks takes along the events that a busy reader has not seen yet. */
function cutStream(response: Response, type: string) {
  async function* events() {
    let unsent = ''
    for await (const text of response.body!.pipeThrough(new TextDecoderStream())) {
      const complete = (unsent + text).split('\n\n')
      // The last piece is an event whose end has not arrived, or an empty string. From "a\n\nb"
      // the event "a" goes out, and "b" waits for the next chunk.
      unsent = complete.pop()!
      for (const event of complete) {
        yield new TextEncoder().encode(`${event}\n\n`)
        // The named event itself is still delivered; what follows it is lost.
        if (event.includes(`"type":"${type}"`)) return
      }
    }
  }
  const source = events()
  // With a high-water mark of 0, pull runs only when a read is waiting, so nothing is fetched
  // ahead of the reader.
  const body = new ReadableStream(
    {
      async pull(stream) {
        const { value } = await source.next()
        if (value) return stream.enqueue(value)
        // Each step between here and the reader runs before the next task.
        await new Promise((resolve) => setTimeout(resolve))
        // An error, not a close: the reader must see a broken connection, not an orderly end. It
        // would also discard a chunk still in the queue, hence the wait before it. A stream that
        // ends without the named event breaks here too.
        stream.error(new TypeError('terminated'))
      },
    },
    { highWaterMark: 0 },
  )
  return new Response(body, response)
}

function signIn() {
  cookie = `tavro_session=${openSession(server.state, people.elena)}`
  resetUnauthorizedNotice()
}

/**
 * Stands for a page load: the stores start empty, while sessionStorage and the server keep what
 * they have.
 */
function openPage() {
  pinia = createPinia()
  // The app is never mounted. It only gives the stores a context from which they can inject the
  // router.
  createApp({})
    .use(pinia)
    .use(PiniaColada)
    .provide(routerKey, createRouter({ history: createMemoryHistory(), routes: [] }))
  store = useBotCreateProgressStore(pinia)
}

beforeAll(async () => {
  server = await startTestServer()
  await i18nReady
  setupApiClient({
    baseUrl: `${server.url}/api/tavro`,
    async fetch(input, init) {
      const request = new Request(input, init)
      // Node's fetch keeps no cookies, so the session is sent by hand.
      request.headers.set('Cookie', cookie)
      const response = await fetch(request)
      const call = `${request.method} ${new URL(request.url).pathname}`
      onAnswer(call)
      // Only the request that creates a bot is cut. The stream that rebuilds a workspace has
      // another path and stays whole, so a Retry can succeed while cutAfter is set.
      return cutAfter && call === `POST ${BOTS}` ? cutStream(response, cutAfter) : response
    },
  })
})
afterAll(() => server.close())

beforeEach(async () => {
  // The server is shared by the whole file, and expectOneWholeBot counts bots, so those of the
  // previous test must be gone first.
  await server.control({ do: 'reseed' })
  await server.control({ do: 'pace', factor: 0.01 })
  sessionStorage.clear()
  currentTeamId.value = NORTHWIND
  onAnswer = () => {}
  cutAfter = undefined
  signIn()
  openPage()
  const key = { runtime: 'codex', auth_kind: 'openai_api_key', secret: { api_key: 'sk-test' } }
  const staged = await server.as('elena').call<{ id: string }>('POST', '/api/tavro/agent-authorizations', key)
  // Chosen to give the setup steps work: a setting, two grants and an agent with a staged key. The
  // false is a real choice, as settingsBody drops only undefined and empty strings.
  options = {
    settings: { memory_enabled: false },
    grants: [
      { subject_type: 'user', user_id: people.tomas, permissions: ['chat', 'workspace_exec'] },
      { subject_type: 'everyone', permissions: ['chat'] },
    ],
    agent: {
      name: 'Codex',
      provider: 'codex',
      metadata: { provider: 'codex', auth: 'api_key' },
      authorizationId: staged.body.id,
    },
  }
})
afterEach(() => disposePinia(pinia))

/**
 * Goes by the display name, because several tests submit no name.
 */
const created = () => [...bots(server.state).values()].filter(({ displayName }) => displayName === 'Neko')

function expectOneWholeBot() {
  expect([store.status, store.setupError]).toEqual(['ready', undefined])
  expect(created()).toHaveLength(1)
  const bot = created()[0]!
  expect(bot.status).toBe('ready')
  expect(bot.grants.map(({ userId }) => userId).sort()).toEqual([people.tomas, 'everyone'])
  const agents = agentsOf(server.state, bot.id).map(({ record }) => record)
  // An array in toMatchObject must match in length too, so a duplicate agent fails here.
  expect(agents).toMatchObject([{ enabled: true, agent_credential_id: expect.any(String) }])
  expect(settingsOf(server.state, bot)).toMatchObject({
    memory_enabled: false,
    default_bot_agent_id: agents[0]!.id,
  })
}

it.each(['bot_created', 'pulling', 'pull_progress', 'creating', 'complete', 'ready'])(
  'finishes when the stream is cut after %s',
  async (type) => {
    // Nobody calls retry in this test. Once the stream has named the bot, followWorkspaceStream
    // can go on from the bot's record through resume.
    cutAfter = type
    await store.start(payload, options)
    expectOneWholeBot()
  },
)

const WRITES = [
  'POST ',
  'POST /*/user-access',
  'POST /*/agents',
  'POST /*/claim',
  'PUT /*/settings',
  'POST /*/preflight',
  'PATCH /*',
].map((call) => call.replace(' ', ` ${BOTS}`))

// Lost before, the write never happened and must be repeated. Lost after, it did happen and must
// be recognised: applyGrants accepts a grant that exists, and findAgent looks up the agent by its
// runtime.
describe.each(['before', 'after'])('a connection that is lost %s the server acts', (drop) => {
  it.each(WRITES)('on %s is a failure, which Retry mends', async (call) => {
    await server.control({ do: 'fail', call, drop })
    // Without a name the server would gladly make a second bot.
    await store.start({ display_name: 'Neko' }, options)
    expect(store.setupError).toBeTruthy()
    expect(store.lines.at(-1)?.kind).toBe('error')
    await store.retry()
    expectOneWholeBot()
  })
})

describe.each([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12])('at answer %i', (number) => {
  async function startAndInterrupt(interrupt: () => void) {
    let answers = 0
    onAnswer = () => {
      // Strict equality lets the interruption happen once, at the chosen answer.
      answers += 1
      if (answers === number) interrupt()
    }
    await store.start({ display_name: 'Neko' }, options)
    // Without this check, a creation with fewer answers than the number would pass without having
    // been interrupted.
    expect(answers).toBeGreaterThanOrEqual(number)
  }

  it('a team switch changes nothing', async () => {
    await startAndInterrupt(() => {
      currentTeamId.value = 'another-team'
    })
    expectOneWholeBot()
  })

  it('an expired sign-in and a reload leave enough to finish', async () => {
    await startAndInterrupt(() => notifyAuthSessionCleared('unauthorized'))
    expect(store.status).toBe('idle')
    // Disposing the store and opening a new page is the reload. What was stored before the sign-in
    // expired is all that the new store can start from.
    disposePinia(pinia)
    // An install that was cut off goes on in the server, which admits one at a time.
    await vi.waitFor(async () => {
      // The bot is there even at answer 1, since that answer comes from the server after it has
      // handled the creation.
      const [bot] = created()
      const { body } = await server.as('elena').call('GET', `${BOTS}/${bot!.id}/apps`)
      expect(JSON.stringify(body)).not.toContain('"installing"')
    }, 20_000)
    openPage()
    await store.restoreStored()
    expectOneWholeBot()
  })
})

it('ignores a second submit', async () => {
  await Promise.all([
    store.start({ display_name: 'Neko' }, options),
    store.start({ display_name: 'Neko' }, options),
  ])
  // Both calls begin before either has an answer, and without a name no clash would stop a second
  // bot.
  expectOneWholeBot()
})

it('makes no second bot when a request with a lost answer is submitted again from its form', async () => {
  // The bot now exists, but the page has learned neither its ID nor that it was made.
  await server.control({ do: 'fail', call: `POST ${BOTS}`, drop: 'after' })
  await store.start({ display_name: 'Neko' }, options)
  store.returnToForm()
  // This has to go out with the same idempotency key as the first attempt. With a new key and no
  // name the server would see a different request and make another bot.
  await store.start({ display_name: 'Neko' }, options)
  expectOneWholeBot()
})

it.each([undefined, 'bot_created'])(
  'tells a failed workspace (stream cut: %s), and builds it on Retry',
  async (type) => {
    // The code must arrive by two ways: from the stream's own error event, or, when that is cut
    // off, from the failed check that workspaceFailure reads.
    const code = 'workspace.image_registry_unavailable'
    await server.control({ do: 'fail-build', code })
    cutAfter = type
    await store.start(payload, options)
    expect([store.status, store.errorCode]).toEqual(['workspace-error', code])
    await store.retry()
    expectOneWholeBot()
  },
)

it.each([
  ['that is left without a workspace', true],
  ['whose workspace failed while one looked elsewhere', false],
])('gives a bot %s its grants, settings and agent', async (_name, isShown) => {
  await server.control({ do: 'fail-build' })
  store.isShown = isShown
  await store.start(payload, options)
  // While the failure is shown, the choices wait for this call. When it is not shown, start has to
  // apply them by itself.
  if (isShown) await store.saveChoices()
  const bot = created()[0]!
  expect([store.status, bot.status]).toEqual(['workspace-error', 'failed'])
  expect(bot.grants).toHaveLength(2)
  expect(settingsOf(server.state, bot).memory_enabled).toBe(false)
  // This agent needs a tool inside the workspace, so it is attached with its credential but
  // neither enabled nor made the default.
  expect(settingsOf(server.state, bot).default_bot_agent_id).toBeFalsy()
  expect(agentsOf(server.state, bot.id)).toMatchObject([
    { record: { enabled: false, agent_credential_id: expect.any(String) } },
  ])
})

it('leaves alone what is changed in the settings of a bot whose failed set-up is left again, or retried', async () => {
  await server.control({ do: 'fail-build' })
  store.isShown = true
  await store.start(payload, options)
  await store.saveChoices()
  await server.as('elena').call('PUT', `${BOTS}/neko/settings`, { memory_enabled: true })
  // The first call removed the settings from the creation's options, so this one has an empty body
  // and returns before it writes.
  await store.saveChoices()
  expect(settingsOf(server.state, created()[0]!).memory_enabled).toBe(true)
  // Retry completes the agent, but its settings request carries only the default agent, so the
  // changed value survives.
  await store.retry()
  expect(store.status).toBe('ready')
  expect(settingsOf(server.state, created()[0]!).memory_enabled).toBe(true)
})

it('does not apply the settings of a finished creation again after a reload', async () => {
  await store.start(payload, options)
  await server.as('elena').call('PUT', `${BOTS}/neko/settings`, { memory_enabled: true })
  disposePinia(pinia)
  openPage()
  // Restoring must recognise the creation as finished. Running the setup again would turn
  // memory_enabled back to false.
  await store.restoreStored()
  expect(store.status).toBe('ready')
  expect(settingsOf(server.state, created()[0]!).memory_enabled).toBe(true)
})
