/*
 * Tests paged folder lists against a real session list and a fetch that the test settles by hand.
 * Each request parks its options and settle functions in `asked`, so a test decides when an answer
 * arrives and can look at the state in between. The list and the folders are built anew for each
 * test, while the bot ref and the user generation are shared by the whole file.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ref, shallowRef } from 'vue'
import { createGeneration } from '@/utils/generation'
import { createSessionList, type SessionList } from './session-list'
import type { FetchSessionsOptions, SessionsPage, SessionSummary } from '../types'
import { createWorkdirSessions, type WorkdirSessions } from './workdir-sessions'

const currentBotId = ref<string | null>(null)
const userScope = createGeneration()
let list: SessionList
let folders: WorkdirSessions
let asked: {
  options?: FetchSessionsOptions
  answer: (page: SessionsPage) => void
  fail: (error: unknown) => void
}[]

beforeEach(() => {
  currentBotId.value = 'bot'
  asked = []
  list = createSessionList({ currentBotId, sessionId: ref(null), messages: shallowRef([]) })
  folders = createWorkdirSessions({
    selection: { currentBotId },
    sessions: list,
    api: {
      fetchSessions: (_botId, options) =>
        new Promise((answer, fail) => {
          // The entry is pushed during the call itself, so `asked[0]` exists as soon as
          // `ensureWorkdirSessions` has returned its promise.
          asked.push({ options, answer, fail })
        }),
    },
    userScopeGeneration: userScope,
  })
})

/**
 * Each character becomes one session, a day older than the one before: 'ab' gives a on 2024-05-09
 * and b on 2024-05-08. Past nine characters the day would no longer be valid.
 */
const page = (ids: string, nextCursor: string | null = null): SessionsPage => ({
  items: [...ids].map((id, index) => ({ id, updated_at: `2024-05-0${9 - index}` })),
  nextCursor,
})
const shown = () => folders.workdirSessionsFor('plans').map(({ id }) => id)
const state = () => folders.workdirSessionsState('plans')
const unread = { loading: false, loaded: false, hasMore: false, cursor: null, error: false }

it('reads a folder page by page, each session once and each page once', async () => {
  expect([state(), folders.workdirSessionsState('')]).toEqual([unread, unread])
  const first = folders.ensureWorkdirSessions('plans')
  // Turned away because the first read is still loading; a request here would take the place of
  // `asked[1]` below.
  void folders.ensureWorkdirSessions('plans')
  expect(state().loading).toBe(true)
  asked[0]!.answer(page('ab', 'next'))
  await first
  expect(state()).toEqual({ ...unread, loaded: true, hasMore: true, cursor: 'next' })

  const second = folders.loadMoreWorkdirSessions('plans')
  // Session b comes on both pages and has to be listed once.
  asked[1]!.answer(page('bc'))
  await second
  // The cursor is null and the folder loaded by now, so neither of these calls may ask again.
  await folders.loadMoreWorkdirSessions('plans')
  await folders.ensureWorkdirSessions('plans')
  expect(asked.map(({ options }) => options)).toEqual([
    { workdirId: 'plans', cursor: null },
    { workdirId: 'plans', cursor: 'next' },
  ])
  expect(shown().sort()).toEqual(['a', 'b', 'c'])
  // Paged sessions become known, but must not enter the main list.
  expect(list.sessions.value).toEqual([])
})

it('shows listed sessions of the folder at once, and deleted ones never', async () => {
  const made: SessionSummary = { id: 'new', workdir_id: 'plans', updated_at: '2024-05-10' }
  list.replaceSessions([made, { id: 'elsewhere' }])
  expect(shown()).toEqual(['new'])
  list.markSessionDeleted('bot', 'a')
  const read = folders.ensureWorkdirSessions('plans')
  asked[0]!.answer(page('ab'))
  await read
  expect(shown()).toEqual(['new', 'b'])
})

it.each([
  ['a reset', () => folders.reset()],
  ['a bot switch', () => void (currentBotId.value = 'other')],
  ['a sign-out', userScope.advance],
])('drops an answer that comes after %s', async (_name, happen) => {
  const read = folders.ensureWorkdirSessions('plans')
  happen()
  asked[0]!.answer(page('a'))
  await read
  // The empty `knownSessions` shows that the dropped page left no summaries behind either.
  expect([state(), list.knownSessions.value]).toEqual([unread, []])
})

it('leaves a newer read alone when an older one ends after a reset', async () => {
  const old = folders.ensureWorkdirSessions('plans')
  folders.reset()
  void folders.ensureWorkdirSessions('plans')
  vi.spyOn(console, 'error').mockReturnValue()
  asked[0]!.fail(new Error('offline'))
  await old
  // The loading flag belongs to the second read, which is never settled here; the failing first
  // one may neither clear it nor set an error.
  expect(state()).toEqual({ ...unread, loading: true })
})

it('tells of a failure, and tries again when asked', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const failure = { code: 'internal', request_id: 'r' }
  const read = folders.ensureWorkdirSessions('plans')
  asked[0]!.fail(failure)
  await read
  expect(log).toHaveBeenCalledWith('Failed to load workdir sessions:', failure)
  expect(state()).toEqual({ ...unread, error: true, errorDetails: { requestId: 'r' } })
  const again = folders.ensureWorkdirSessions('plans')
  // `toEqual` treats an undefined `errorDetails` as absent, so this also proves that the old
  // details are gone.
  expect(state()).toEqual({ ...unread, loading: true })
  asked[1]!.answer(page(''))
  await again
  expect(state()).toEqual({ ...unread, loaded: true })
})
