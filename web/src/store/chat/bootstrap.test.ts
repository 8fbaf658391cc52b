/*
 * Tests how the bootstrap brings a bot up and opens its chats, with a real selection writer,
 * session list and generation, and with recorders in place of the server and other parts. A
 * recorder writes a line into calls, so one array shows both what was done and in what order. Each
 * test calls open, with the replacements it needs, before it touches bootstrap or list. Answers
 * that a test holds back let it change the bot, the session or the scope in the middle of a run.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { createGeneration } from '@/utils/generation'
import { type ChatBootstrap, type ChatBootstrapDeps, createChatBootstrap } from './bootstrap'
import { type Changes, withChanges } from './chat.fixtures'
import { createSelectionWriter } from './selection-writer'
import type { FirstSendTracker } from './send/first-send'
import { createSessionList, type SessionList } from './sessions/session-list'
import { pendingAnswer } from './transcript/transcript.fixtures'
import type { SessionsPage } from './types'

const selection = {
  currentBotId: ref<string | null>(null),
  sessionId: ref<string | null>(null),
}
const { currentBotId, sessionId } = selection
/** The new chat has its first message on its way. */
let isSending: boolean
/** The calls to the server and the other parts, in order. */
let calls: string[]
const generation = createGeneration()
let list: SessionList
let bootstrap: ChatBootstrap

const pageOf = (...ids: string[]): SessionsPage => ({ items: ids.map((id) => ({ id })), nextCursor: null })
/**
 * Makes a recorder that joins its name and arguments with spaces and returns undefined:
 * note('follow')('a', 'a 1') adds the line "follow a a 1". The trim removes the space that a last
 * argument of undefined would leave.
 */
const note =
  (name: string) =>
  (...details: unknown[]) =>
    void calls.push([name, ...details].join(' ').trim())

function open(changes: Changes<ChatBootstrapDeps> = {}) {
  list = createSessionList({ currentBotId, sessionId, messages: ref([]) })
  const deps: ChatBootstrapDeps = {
    selection: createSelectionWriter(selection),
    views: {
      prepareForInitialization: note('prepare'),
      clearHistoryView: () => note('empty')(),
      normalizeTarget: () => ({ botId: '', viewId: '', sessionId: null }),
      firstSend: { entryFor: () => isSending || undefined } as unknown as FirstSendTracker,
      releaseSessionRuntime: note('release'),
    },
    sessions: list,
    workdirSessions: { reset() {} },
    listRefresh: { resetRefreshCoordinator() {} },
    activity: { ensureSessionSummary: async (_bot, id) => ({ id }), reset() {} },
    realtime: {
      stopStreams: note('stop'),
      // Leaves no line, like the activity stream below, so the expected calls do not contain it.
      leaveWebSocket() {},
      // The recorder returns undefined, so the ! makes this answer true after the call is noted.
      ensureWebSocket: (botId) => !note('socket')(botId),
      startSessionRuntime: note('follow'),
      startBotSessionsActivityStream() {},
    },
    bots: { ensureBot: async () => (currentBotId.value ??= 'first') },
    fsBeacon: { clearFsForBotSwitch() {} },
    api: { fetchSessions: async (botId) => pageOf(`${botId} 1`, `${botId} 2`) },
    userScopeGeneration: generation,
    visibleSessionIds: () => [],
    releasePreviousSession: note('release'),
  }
  bootstrap = createChatBootstrap(withChanges(deps, changes))
}

beforeEach(() => {
  currentBotId.value = 'a'
  sessionId.value = null
  isSending = false
  calls = []
})

const count = (call: string) => calls.filter((each) => each === call).length
/**
 * Takes the bot out of each socket line: "socket b" gives b, and lines that do not match give
 * nothing. Through the Set, a bot that was connected twice counts once.
 */
const connectedBots = () => [...new Set(calls.flatMap((call) => /^socket (.*)/.exec(call)?.slice(1) ?? []))]
const listedIds = () => list.sessions.value.map(({ id }) => id)

describe('bringing a bot up', () => {
  it('lists its sessions and follows what is on screen, once for all who ask', async () => {
    open({ visibleSessionIds: () => ['a 1', 'shown'] })
    sessionId.value = 'a 1'
    const done = Promise.all([bootstrap.initialize(), bootstrap.initialize()])
    expect(bootstrap.loadingChats.value).toBe(true)
    await done
    expect(bootstrap.loadingChats.value).toBe(false)
    expect(calls).toEqual(['prepare', 'stop', 'socket a', 'follow a a 1', 'follow a shown'])
    expect(listedIds()).toEqual(['a 1', 'a 2'])
  })

  it('succeeds for a team without bots', async () => {
    open({ bots: { ensureBot: async () => null } })
    sessionId.value = 'old'
    await bootstrap.initialize()
    expect([sessionId.value, calls]).toEqual([null, ['prepare', 'stop', 'empty']])
  })

  it('fails with what the server said, and can be tried again', async () => {
    // Fails the first request alone. The later initialize succeeds, which shows that a failed run
    // is not kept and handed out again.
    const fetchSessions = vi.fn(async () => pageOf('a 1')).mockRejectedValueOnce(new Error('down'))
    open({ api: { fetchSessions } })
    await expect(Promise.all([bootstrap.initialize(), bootstrap.initialize()])).rejects.toThrow('down')
    expect(bootstrap.loadingChats.value).toBe(false)
    await bootstrap.initialize()
    expect(listedIds()).toEqual(['a 1'])
  })

  it.each(['resolve', 'reject'] as const)(
    'turns to a bot that was selected meanwhile (%s)',
    async (outcome) => {
      const first = pendingAnswer<SessionsPage>()
      open({
        api: { fetchSessions: (botId) => (botId === 'a' ? first.promise : Promise.resolve(pageOf('b 1'))) },
      })
      const done = bootstrap.initialize()
      await vi.waitFor(() => expect(count('prepare')).toBe(1))
      await Promise.resolve()
      const selected = bootstrap.selectBot('b')
      // One line serves both outcomes: in the reject case the page is merely the reason, and the
      // cast fits it to both signatures. Neither outcome may disturb bot b.
      first[outcome](pageOf('a 1') as never)
      await Promise.all([done, selected])
      expect(listedIds()).toEqual(['b 1'])
      expect(connectedBots()).toEqual(['b'])
    },
  )

  it('never connects a bot that was left at the last moment', async () => {
    const summary = pendingAnswer<undefined>()
    open({ activity: { ensureSessionSummary: () => summary.promise } })
    sessionId.value = 'a 1'
    const done = bootstrap.initialize()
    await new Promise((resolve) => setTimeout(resolve))
    void bootstrap.selectBot('b')
    summary.resolve(undefined)
    await done
    expect(connectedBots()).toEqual(['b'])
  })

  it('asks nothing twice when it settled the bot itself', async () => {
    open({
      bots: {
        // Sets the bot and starts a second initialize from inside the first. That call is not
        // awaited, because the first run is itself waiting for this answer. One prepare and one
        // socket show that the two shared a run.
        async ensureBot() {
          currentBotId.value = 'found'
          // The change reaches the watcher while the answer is on its way.
          void bootstrap.initialize()
          return 'found'
        },
      },
    })
    currentBotId.value = 'gone'
    await bootstrap.initialize()
    expect([count('prepare'), count('socket found')]).toEqual([1, 1])
  })

  it('ends without a trace after a sign-out', async () => {
    const page = pendingAnswer<SessionsPage>()
    open({ api: { fetchSessions: () => page.promise } })
    const old = bootstrap.initialize()
    await Promise.resolve()
    generation.advance()
    bootstrap.reset()
    const next = bootstrap.initialize()
    // Both runs wait for this one promise, so the old one gets its answer after its scope has
    // ended.
    page.resolve(pageOf('a 1'))
    await old
    // Still true, because the old run must not switch off the loading state that now belongs to
    // the next one.
    expect(bootstrap.loadingChats.value).toBe(true)
    await next
    expect(count('socket a')).toBe(1)
  })
})

describe('the chat that opens', () => {
  // The columns are the name, the open session, whether a summary is found for it, the session
  // open afterwards and the call that shows it. The default page lists a 1 and a 2 but not x, so
  // its summary alone keeps x open.
  it.each([
    ['is the session that was open, also when no page lists it', 'x', true, 'x', 'follow a x'],
    ['is empty when that session is gone', 'x', false, null, 'empty'],
    ['is empty when a new chat was open', null, false, null, 'empty'],
  ])('%s', async (_name, selected, isKnown, opened, call) => {
    open({ activity: { ensureSessionSummary: async (_bot, id) => (isKnown ? { id } : undefined) } })
    sessionId.value = selected
    await bootstrap.initialize()
    // slice(2) takes away prepare and stop, and the filter takes the socket line: of "prepare,
    // stop, socket a, follow a x" just "follow a x" is left.
    expect([sessionId.value, calls.slice(2).filter((each) => each !== 'socket a')]).toEqual([opened, [call]])
  })

  it('is the one that is clicked while the old one is looked for', async () => {
    const old = pendingAnswer<undefined>()
    open({
      activity: {
        ensureSessionSummary: (_bot, id) => (id === 'old' ? old.promise : Promise.resolve({ id })),
      },
      api: { fetchSessions: async () => pageOf() },
    })
    sessionId.value = 'old'
    const done = bootstrap.initialize()
    await vi.waitFor(() => expect(calls).toContain('stop'))
    await new Promise((resolve) => setTimeout(resolve))
    // The answer for old will say that it is gone, which by itself would open an empty chat. The
    // click in between has to win.
    void bootstrap.selectSession('clicked')
    old.resolve(undefined)
    await done
    expect(sessionId.value).toBe('clicked')
  })
})

it('moves to another bot with nothing of the old one', async () => {
  open()
  list.replaceSessions([{ id: 'a 1' }])
  list.rememberSession({ id: 'a 3' })
  sessionId.value = 'a 1'
  const done = bootstrap.selectBot('b')
  // Checked before the await: the old bot's session and list must go at once, not when the new
  // list arrives.
  expect([sessionId.value, list.knownSessions.value]).toEqual([null, []])
  await done
  expect(listedIds()).toEqual(['b 1', 'b 2'])
  calls = []
  await bootstrap.selectBot('b')
  expect(calls).toEqual([])
})

it("leaves the new bot's chat open when the list of the former bot arrives", async () => {
  const former = pendingAnswer<SessionsPage>()
  open({
    api: { fetchSessions: (botId) => (botId === 'a' ? former.promise : Promise.resolve(pageOf('b 1'))) },
  })
  void bootstrap.initialize()
  await vi.waitFor(() => expect(count('prepare')).toBe(1))
  await new Promise((resolve) => setTimeout(resolve))
  const done = bootstrap.selectBot('b')
  await bootstrap.selectSession('b 1')
  // Emptied after b 1 is open, so the two counts below speak of what the former bot's late list
  // sets off.
  calls = []
  former.resolve(pageOf('a 1'))
  await done
  expect([sessionId.value, count('prepare'), count('stop')]).toEqual(['b 1', 0, 0])
})

it('moves to a bot that can not be brought up yet, and leaves the next try to others', async () => {
  open({
    bots: {
      async ensureBot() {
        throw new Error('down')
      },
    },
  })
  // Resolves although ensureBot throws; the failure shows in sessionsLoadFailed, and the bot stays
  // selected.
  await bootstrap.selectBot('b')
  expect([currentBotId.value, bootstrap.sessionsLoadFailed.value]).toEqual(['b', true])
})

it('selects a session, and follows it unless it was selected', async () => {
  const asked = vi.fn<ChatBootstrapDeps['activity']['ensureSessionSummary']>(async () => undefined)
  open({ activity: { ensureSessionSummary: asked } })
  await bootstrap.selectSession('one')
  expect(sessionId.value).toBe('one')
  await bootstrap.selectSession('two')
  await bootstrap.selectSession('two')
  expect(calls).toEqual(['follow a one', 'release a one', 'follow a two'])
  // isNewest is called here, after all three selections, so it is true for the last request alone.
  // That request was made though two was already selected, but without a second follow.
  expect(asked.mock.calls.map(([bot, id, isNewest]) => [bot, id, isNewest?.()])).toEqual([
    ['a', 'one', false],
    ['a', 'two', false],
    ['a', 'two', true],
  ])
})

it('opens a new chat, in which a first message on its way stays on screen', () => {
  open()
  sessionId.value = 'one'
  bootstrap.selectDraft()
  isSending = true
  // Adds no line to calls: emptying the view now would take the message on its way off the screen.
  bootstrap.selectDraft()
  expect([sessionId.value, calls]).toEqual([null, ['release a one', 'empty']])
})
