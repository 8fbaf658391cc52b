import { beforeEach, describe, expect, it, vi } from 'vitest'
import { computed, ref, shallowRef } from 'vue'
import { createGeneration } from '@/utils/generation'
import { type ChatBootstrap, type ChatBootstrapDeps, createChatBootstrap } from './bootstrap'
import { type Changes, withChanges } from './chat.fixtures'
import { createSelectionWriter } from './selection-writer'
import { createSessionList, type SessionList } from './sessions/session-list'
import { pendingAnswer } from './transcript/transcript.fixtures'
import type { ExternalAgentInput, SessionsPage } from './types'

const selection = {
  currentBotId: ref<string | null>(null),
  sessionId: ref<string | null>(null),
  explicitSelection: ref(false),
  draftIntent: ref(false),
}
const { currentBotId, sessionId, explicitSelection, draftIntent } = selection
const staged = shallowRef<ExternalAgentInput | null>(null)
/** The calls to the server and the other parts, in order. */
let calls: string[]
const generation = createGeneration()
const selections = createGeneration()
let list: SessionList
let bootstrap: ChatBootstrap

const pageOf = (...ids: string[]): SessionsPage => ({ items: ids.map((id) => ({ id })), nextCursor: null })
const note =
  (name: string) =>
  (...details: unknown[]) =>
    void calls.push([name, ...details].join(' ').trim())

function open(changes: Changes<ChatBootstrapDeps> = {}) {
  list = createSessionList({ currentBotId, sessionId, messages: ref([]) })
  const deps: ChatBootstrapDeps = {
    selection: createSelectionWriter(selection),
    selectRequests: {
      bumpSelectSessionRequest: selections.supersede,
      currentSelectSessionRequest: selections.begin,
    },
    views: {
      prepareForInitialization: note('prepare'),
      clearHistoryView: () => note('empty')(),
      markHistoryEmpty: note('new agent chat'),
    },
    sessions: list,
    workdirSessions: { reset() {} },
    listRefresh: { resetRefreshCoordinator() {} },
    activity: { ensureSessionSummary: async () => undefined, reset() {} },
    realtime: {
      stopStreams: note('stop'),
      stopWebSocket() {},
      ensureWebSocket: (botId) => !note('socket')(botId),
      startSessionRuntime: note('follow'),
      startBotSessionsActivityStream() {},
    },
    bots: { ensureBot: async () => (currentBotId.value ??= 'first') },
    fsBeacon: { clearFsForBotSwitch() {} },
    staging: {
      pendingExternalAgentSessionInput: computed(() => staged.value),
      clearPendingExternalAgentSession: () => (staged.value = null),
    },
    orchestration: { resetToEmptyComposer: (options) => note('composer')(JSON.stringify(options)) },
    defaults: {
      defaultRuntimeIsExternalAgent: async () => false,
      stageFromSettings: async (isNewest) => note('default agent')(isNewest() ? 'in time' : 'overtaken'),
    },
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
  explicitSelection.value = false
  draftIntent.value = true
  staged.value = null
  calls = []
})

const count = (call: string) => calls.filter((each) => each === call).length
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
    expect([listedIds(), draftIntent.value]).toEqual([['a 1', 'a 2'], false])
  })

  it('succeeds for a team without bots', async () => {
    open({ bots: { ensureBot: async () => null } })
    sessionId.value = 'old'
    await bootstrap.initialize()
    expect([sessionId.value, calls]).toEqual([null, ['prepare', 'stop', 'empty']])
  })

  it('fails with what the server said, and can be tried again', async () => {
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
      first[outcome](pageOf('a 1') as never)
      await Promise.all([done, selected])
      expect(listedIds()).toEqual(['b 1'])
      expect(calls.filter((call) => call.startsWith('socket'))).toEqual(['socket b'])
    },
  )

  it('never connects a bot that was left at the last moment', async () => {
    const agent = pendingAnswer<void>()
    open({
      defaults: {
        defaultRuntimeIsExternalAgent: async (botId) => botId === 'a',
        stageFromSettings: () => agent.promise,
      },
    })
    const done = bootstrap.initialize()
    await new Promise((resolve) => setTimeout(resolve))
    void bootstrap.selectBot('b')
    agent.resolve()
    await done
    expect(calls.filter((call) => call.startsWith('socket'))).toEqual(['socket b'])
  })

  it('asks nothing twice when it settled the bot itself', async () => {
    open({
      bots: {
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
    page.resolve(pageOf('a 1'))
    await old
    expect(bootstrap.loadingChats.value).toBe(true)
    await next
    expect(count('socket a')).toBe(1)
  })
})

describe('the chat that opens', () => {
  interface Start {
    selected?: string
    explicit?: boolean
    known?: boolean
    agentDefault?: boolean
    agentStaged?: boolean
    listed?: string[]
  }
  it.each<[string, Start, string | null, string]>([
    ['is the session that was open', { selected: 'a 1' }, 'a 1', 'follow a a 1'],
    [
      'is a chosen session that no page lists',
      { selected: 'x', explicit: true, known: true },
      'x',
      'follow a x',
    ],
    ['is empty when the chosen session is gone', { selected: 'x', explicit: true }, null, 'empty'],
    ['is empty when nothing is listed', { selected: 'a 1', listed: [] }, null, 'empty'],
    ['is the empty one that was asked for', { explicit: true, agentDefault: true }, null, 'empty'],
    [
      'is a new one with the usual agent',
      { selected: 'a 1', agentDefault: true },
      null,
      'default agent in time',
    ],
    [
      'is a chosen session all the same',
      { selected: 'a 1', explicit: true, agentDefault: true },
      'a 1',
      'follow a a 1',
    ],
    [
      'is the new one that an agent is chosen for',
      { agentStaged: true, agentDefault: true },
      null,
      'new agent chat',
    ],
  ])('%s', async (_name, start, opened, call) => {
    const { selected = null, explicit = false, known = false, listed = ['a 1'] } = start
    open({
      api: { fetchSessions: async () => pageOf(...listed) },
      defaults: { defaultRuntimeIsExternalAgent: async () => start.agentDefault === true },
      activity: {
        ensureSessionSummary: async (_bot, id) =>
          list.knownSessionSummary(id) ?? (known ? { id } : undefined),
      },
    })
    sessionId.value = selected
    explicitSelection.value = explicit
    staged.value = start.agentStaged ? { agentId: 'codex' } : null
    await bootstrap.initialize()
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
    explicitSelection.value = true
    const done = bootstrap.initialize()
    await vi.waitFor(() => expect(calls).toContain('stop'))
    await new Promise((resolve) => setTimeout(resolve))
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
  explicitSelection.value = true
  const done = bootstrap.selectBot(' b ')
  expect([sessionId.value, explicitSelection.value, list.knownSessions.value]).toEqual([null, false, []])
  await done
  expect(listedIds()).toEqual(['b 1', 'b 2'])
  calls = []
  await bootstrap.selectBot('b')
  expect(calls).toEqual([])
})

it('moves to a bot that can not be brought up yet, and leaves the next try to others', async () => {
  open({
    bots: {
      async ensureBot() {
        throw new Error('down')
      },
    },
  })
  await bootstrap.selectBot('b')
  expect([currentBotId.value, bootstrap.sessionsLoadFailed.value]).toEqual(['b', true])
})

it('selects a session, and follows it unless it was selected', async () => {
  const asked = vi.fn<ChatBootstrapDeps['activity']['ensureSessionSummary']>(async () => undefined)
  open({ activity: { ensureSessionSummary: asked } })
  await bootstrap.selectSession(' one ', { explicitSelection: false })
  expect([sessionId.value, explicitSelection.value, draftIntent.value]).toEqual(['one', false, false])
  await bootstrap.selectSession('two')
  await bootstrap.selectSession('two')
  expect(explicitSelection.value).toBe(true)
  expect(calls).toEqual(['follow a one', 'release a one', 'follow a two'])
  expect(asked.mock.calls.map(([bot, id, isNewest]) => [bot, id, isNewest?.()])).toEqual([
    ['a', 'one', false],
    ['a', 'two', false],
    ['a', 'two', true],
  ])
})

it('opens empty chats: with the usual agent, as they are, or from scratch', async () => {
  open()
  bootstrap.selectDraft()
  bootstrap.selectDraft({ explicitSelection: true })
  await bootstrap.createNewSession()
  expect(calls).toEqual([
    'composer {"clearPendingExternalAgent":false,"explicitSelection":false,"draftIntent":true}',
    'default agent in time',
    'composer {"clearPendingExternalAgent":false,"explicitSelection":true,"draftIntent":true}',
    'composer {"explicitSelection":false,"draftIntent":true}',
  ])
})
