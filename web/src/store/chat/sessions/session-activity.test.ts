/*
 * Checks how activity events, reconnections and the visibility of the window lead to reloads of
 * the session list, messages and summaries. Most dependencies are stubs that add a line to
 * `calls`, while the session list is real, so a test can look both at what was asked for and at
 * what was stored. Reads go through mocks that a test can delay or fail, often to change the bot,
 * the user or the selection before the answer comes. Further groups cover the paging of the list
 * and the busy state of a compaction.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { computed, ref } from 'vue'
import { createGeneration } from '@/utils/generation'
import { createSessionActivity, type SessionActivity } from './session-activity'
import { createSessionList, type SessionList } from './session-list'
import { pendingAnswer } from '../transcript/transcript.fixtures'
import type { SessionActivityEvent, SessionsPage, SessionSummary } from '../types'

const currentBotId = ref<string | null>('bot')
const sessionId = ref<string | null>(null)
let list: SessionList
let activity: SessionActivity
/** The calls that the activity made, one line each. */
let calls: string[]
/**
 * Shared by all tests and not rebuilt between them. Tests only advance it, which outdates what
 * began earlier but not what begins later.
 */
const generation = createGeneration()
/**
 * The answer to whether the open session may be refreshed while idle; false keeps message reads
 * out of a test.
 */
let isIdle: boolean
const fetchSession = vi.fn<(botId: string, sessionId: string) => Promise<SessionSummary>>()
const fetchSessions = vi.fn<(botId: string) => Promise<SessionsPage>>()
const refreshSessionMessages = vi.fn<() => Promise<void>>()

beforeEach(() => {
  currentBotId.value = 'bot'
  sessionId.value = null
  calls = []
  isIdle = true
  // By default each session exists and its summary is just its id.
  fetchSession.mockReset().mockImplementation(async (_bot, id) => ({ id }))
  fetchSessions.mockReset()
  refreshSessionMessages.mockReset().mockResolvedValue()
  list = createSessionList({ currentBotId, sessionId, messages: ref([]) })
  const note =
    (name: string) =>
    (...details: unknown[]) =>
      void calls.push([name, ...details].join(' '))
  activity = createSessionActivity({
    selection: { currentBotId, sessionId },
    sessions: list,
    listRefresh: { refreshSessionsList: async (botId) => note('list')(botId) },
    chatViews: { markSessionStale: note('stale'), markAllSessionsStale: note('all stale') },
    views: { canRefreshIdleSession: () => isIdle },
    api: { fetchSession, fetchSessions },
    userScopeGeneration: generation,
    leaveDeletedSession: note('gone'),
    // Notes the call before the mock answers, so a read that is pending or fails is logged too.
    refreshSessionMessages(botId: string, id: string) {
      note('messages')(botId, id)
      return refreshSessionMessages()
    },
    reconcileOnVisible: true,
    reportApiError: (_failure, fallback) => note('toast')(fallback),
  })
})
// The activity listens on the document, which outlives a test. Without this, activities of earlier
// tests would also react to a later visibility change.
afterEach(() => activity.dispose())

/**
 * Empties the log as it returns it, so each check sees only the calls made since the last one.
 */
const takeCalls = () => calls.splice(0)
/**
 * Sends one event for "bot" and returns the calls that it caused right away; later ones stay for
 * the next `takeCalls`.
 */
function happen(type: string, fields: Omit<SessionActivityEvent, 'type'> = {}) {
  activity.handleActivity('bot', { type, ...fields })
  return takeCalls()
}

describe('an event', () => {
  beforeEach(() => {
    // Sets up three kinds of sessions: "listed" is in the list, "run" is known as a subagent, and
    // "chat" is known but not listed. A touch of "chat" or of an unknown id reloads the list,
    // while "listed" and "run" do not need it.
    list.replaceSessions([{ id: 'listed', updated_at: '2024-01-02' }])
    list.rememberSession({ id: 'run', type: 'subagent' })
    list.rememberSession({ id: 'chat' })
  })

  it.each<[string, Omit<SessionActivityEvent, 'type'>, string[]]>([
    ['session_invalidated', { session_id: 'a' }, ['stale bot a']],
    ['session_invalidated', {}, ['all stale bot']],
    ['session_touched', { session_id: 'listed' }, ['stale bot listed']],
    ['session_touched', { session_id: 'chat' }, ['stale bot chat', 'list bot']],
    ['session_touched', { session_id: 'run' }, ['stale bot run']],
    ['session_touched', { session_id: 'new' }, ['stale bot new', 'list bot']],
    ['session_touched', { session_id: '' }, []],
    [
      'session_touched',
      { session_id: 'run', reason: 'background_task' },
      ['stale bot run', 'messages bot run'],
    ],
    ['dropped', {}, ['all stale bot', 'list bot']],
    ['session_created', { session_id: 'new' }, ['list bot']],
    ['session_created', { session_id: 'listed' }, []],
    ['session_created', {}, []],
    ['ping', {}, []],
  ])('%s %j', (type, fields, expected) => expect(happen(type, fields)).toEqual(expected))

  it('moves a session up and retitles it in place', () => {
    happen('session_touched', { session_id: 'listed', updated_at: '2024-01-03' })
    // An older time arrives late and is ignored, as is the blank title below: the entry keeps
    // 2024-01-03 and "New".
    happen('session_touched', { session_id: 'listed', updated_at: '2024-01-01' })
    happen('session_title_changed', { session_id: 'listed', title: ' New ' })
    happen('session_title_changed', { session_id: 'listed', title: ' ' })
    expect(list.sessions.value).toEqual([{ id: 'listed', updated_at: '2024-01-03', title: 'New' }])
  })

  it('brings the turns of an open schedule, which nobody follows live', () => {
    list.rememberSession({ id: 'nightly', type: 'schedule' })
    expect(happen('session_touched', { session_id: 'nightly' })).not.toContain('messages bot nightly')
    // The same event reads the messages only now that the schedule is the selected session.
    sessionId.value = 'nightly'
    expect(happen('session_touched', { session_id: 'nightly' })).toContain('messages bot nightly')
  })

  it('tells schedules to read themselves again', () => {
    const revision = computed(() => activity.scheduleActivityRevisions.value.bot ?? 0)
    // The elements are evaluated from left to right, so this reads the revision before and after
    // the event. It goes from 0 to 1 without any call.
    expect([revision.value, happen('schedule_changed'), revision.value]).toEqual([0, [], 1])
    // Lost events may have included a schedule change, so this raises the revision as well.
    happen('dropped')
    expect(revision.value).toBe(2)
  })
})

describe('after a gap in the events', () => {
  const everything = ['list bot', 'messages bot a']
  beforeEach(() => {
    sessionId.value = 'a'
  })

  it('reads again what it missed', () => {
    // The first ready event is the start, with nothing missed before it. The second means that the
    // connection was away, so list and messages are read again.
    expect([happen('activity_ready'), happen('activity_ready')]).toEqual([[], everything])
    // After a reset the next ready event counts as the first again.
    activity.reset()
    expect(happen('activity_ready')).toEqual([])
  })

  it.each([
    ['after a run that is over', { hasActiveRun: false, alreadyRefreshedMessages: false }, 'a', everything],
    ['not in a live run', { hasActiveRun: true, alreadyRefreshedMessages: false }, 'a', ['list bot']],
    ['not when they were read', { hasActiveRun: false, alreadyRefreshedMessages: true }, 'a', ['list bot']],
    ['not of another session', { hasActiveRun: false, alreadyRefreshedMessages: false }, 'b', ['list bot']],
  ])('reads the messages %s', (_name, run, session, expected) => {
    // Session "a" is selected. Its messages are read only if no run is active, they were not
    // already refreshed and the snapshot is of "a"; the list is reloaded in each case.
    activity.handleRuntimeSnapshotReconnected('bot', session, run)
    expect(takeCalls()).toEqual(expected)
  })

  it('catches up each time the window is shown again', () => {
    // The state is faked through the getter, and the event has to be sent by hand.
    const visibility = vi.spyOn(document, 'visibilityState', 'get')
    const become = (state: DocumentVisibilityState) => {
      visibility.mockReturnValue(state)
      document.dispatchEvent(new Event('visibilitychange'))
      return takeCalls()
    }
    // Keeps the messages out, so that the list reload is the one call to expect.
    isIdle = false
    // Being visible without having been hidden before is no return, so nothing is read.
    expect(become('visible')).toEqual([])
    for (let times = 0; times < 2; times++) {
      expect([become('hidden'), become('visible')]).toEqual([[], ['list bot']])
    }
    become('hidden')
    activity.dispose()
    expect(become('visible')).toEqual([])
  })
})

it('reads the messages once more for all events that came meanwhile', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const first = pendingAnswer<void>()
  // Holds the first read open, so the second and third touch arrive while it is running.
  refreshSessionMessages.mockReturnValueOnce(first.promise)
  const touch = () => happen('session_touched', { session_id: 'a', reason: 'background_task' })
  for (let times = 0; times < 3; times++) touch()
  first.resolve()
  // `happen` has already taken the lines of the three touches. What appears now is the one read
  // that follows for the two that came meanwhile, which makes two reads for three events.
  await vi.waitFor(() => expect(takeCalls()).toEqual(['messages bot a']))
  expect(refreshSessionMessages).toHaveBeenCalledTimes(2)
  // The third read fails while another touch waits. The failure is logged, and the fourth read is
  // still made for that touch.
  refreshSessionMessages.mockRejectedValueOnce(new Error('offline'))
  touch()
  touch()
  await vi.waitFor(() => expect(logged).toHaveBeenCalledOnce())
  await vi.waitFor(() => expect(refreshSessionMessages).toHaveBeenCalledTimes(4))
  expect(touch()).toContain('messages bot a')
})

describe('the summary', () => {
  it('of a selected session counts as long as that is selected', async () => {
    sessionId.value = 'a'
    expect(await activity.ensureSessionSummary('bot', 'a')).toEqual({ id: 'a' })
    const selections = createGeneration()
    // The summary is known by now, so this call is answered without a second request.
    await activity.ensureSessionSummary('bot', 'a', selections.begin())
    expect(fetchSession).toHaveBeenCalledOnce()
    sessionId.value = 'b'
    const late = activity.ensureSessionSummary('bot', 'b', selections.begin())
    // The selection moves on before the answer arrives, so the summary is neither returned nor
    // remembered.
    selections.advance()
    expect([await late, list.knownSessionSummary('b')]).toEqual([undefined, undefined])
  })

  it('of a session on screen is read once, whatever is selected', async () => {
    // Both calls are made before the first has an answer, and they share one request.
    const both = [1, 2].map(() => activity.ensureVisibleSessionSummary('bot', 'a'))
    sessionId.value = 'b'
    expect(await Promise.all(both)).toEqual([{ id: 'a' }, { id: 'a' }])
    expect([fetchSession.mock.calls.length, list.knownSessionSummary('a')]).toEqual([1, { id: 'a' }])
    // Either change outdates the answer. As the first round stores nothing, "c" is still unknown
    // and the second round has to read it again.
    for (const moveOn of [() => generation.advance(), () => (currentBotId.value = 'other')]) {
      const late = activity.ensureVisibleSessionSummary('bot', 'c')
      moveOn()
      expect([await late, list.knownSessionSummary('c')]).toEqual([undefined, undefined])
    }
  })

  it('of a session on screen stays known when newer sessions fill the list', async () => {
    list.replaceSessions([{ id: 'a' }, { id: 'b' }])
    await activity.ensureVisibleSessionSummary('bot', 'a')
    // Both were in the list, but only "a" was on screen. It stays known after the list is
    // replaced, while "b" is forgotten.
    list.replaceSessions([{ id: 'new' }])
    expect(['a', 'b'].map((id) => list.knownSessionSummary(id)?.id)).toEqual(['a', undefined])
  })

  it.each([
    ['the server says that it was deleted', { status: 404, code: 'session.not_found' }, ['gone bot a']],
    ['a gateway knows no such address', { status: 404 }, []],
  ])('leaves the session only when %s', async (_case, failure, expected) => {
    // Both failures have status 404. Only the one with the code "session.not_found" counts as a
    // deletion, so a missing route does not close the session.
    fetchSession.mockRejectedValue(failure)
    await activity.ensureVisibleSessionSummary('bot', 'a')
    expect(takeCalls()).toEqual(expected)
  })

  it('says when it could not be read, until it could', async () => {
    // A computed value runs again only when something reactive changed, so this also shows that
    // the failure flag updates the screen.
    const hasFailed = computed(() => activity.visibleSessionSummaryFailed('bot', 'a'))
    fetchSession.mockRejectedValueOnce(new Error('gone'))
    expect([await activity.ensureVisibleSessionSummary('bot', 'a'), hasFailed.value]).toEqual([
      undefined,
      true,
    ])
    // A plain reset keeps the failure; it ends with a successful read or, as shown below, with a
    // reset of the user scope.
    activity.reset()
    expect(hasFailed.value).toBe(true)
    await activity.ensureVisibleSessionSummary('bot', 'a')
    expect(hasFailed.value).toBe(false)
    fetchSession.mockRejectedValueOnce(new Error('gone'))
    await activity.ensureVisibleSessionSummary('bot', 'b')
    activity.reset({ userScope: true })
    expect(activity.visibleSessionSummaryFailed('bot', 'b')).toBe(false)
  })
})

describe('the next page of sessions', () => {
  const page: SessionsPage = { items: [{ id: 'b' }], nextCursor: null }
  const ids = () => list.sessions.value.map(({ id }) => id)
  beforeEach(() => {
    list.replaceSessions([{ id: 'a' }])
    list.sessionsCursor.value = 'next'
  })

  it('is asked for once, and follows the others', async () => {
    fetchSessions.mockResolvedValue(page)
    // The second call comes while the first is loading and sends nothing.
    const done = Promise.all([activity.loadMoreSessions(), activity.loadMoreSessions()])
    expect(list.loadingMoreSessions.value).toBe(true)
    await done
    // The page brought the cursor null, so there is nothing more to ask for and the count stays at
    // one.
    await activity.loadMoreSessions()
    expect([ids(), list.loadingMoreSessions.value]).toEqual([['a', 'b'], false])
    expect(fetchSessions.mock.calls).toEqual([['bot', { cursor: 'next' }]])
  })

  it.each<[string, () => void]>([
    ['the list changed', () => happen('session_touched', { session_id: 'a', updated_at: '2024' })],
    ['the list began anew', () => (list.sessionsCursor.value = 'other')],
    ['another bot was selected', () => (currentBotId.value = 'other')],
    ['the person left', () => generation.advance()],
    ['everything started over', () => activity.reset()],
  ])('is dropped when %s meanwhile', async (_name, change) => {
    fetchSessions.mockResolvedValue(page)
    const done = activity.loadMoreSessions()
    // The request is out but its answer has not been handled yet. Each change makes the page
    // outdated: it is not added, and the loading flag still goes back to false.
    change()
    await done
    expect([ids(), list.loadingMoreSessions.value]).toEqual([['a'], false])
  })

  it('can be asked for again after a failure, which is told', async () => {
    fetchSessions.mockRejectedValueOnce(new Error('offline')).mockResolvedValue(page)
    await activity.loadMoreSessions()
    // The one call is the error report. The cursor is still "next", so the retry asks for the same
    // page.
    expect(takeCalls()).toHaveLength(1)
    await activity.loadMoreSessions()
    expect(ids()).toEqual(['a', 'b'])
  })
})

it('shows a compaction from here until its request ends, and any other as the server says', () => {
  const isBusy = computed(() => activity.isSessionCompacting('bot', 'a'))
  const finish = activity.beginSessionCompaction('bot', 'a')
  // The session is busy, so a second start is refused: it gets undefined instead of a function
  // that ends it.
  expect([isBusy.value, activity.beginSessionCompaction('bot', 'a')]).toEqual([true, undefined])
  happen('session_compaction', { session_ids: ['a'] })
  // The local request is over, but the server has named the session as compacting in the meantime,
  // so it stays busy.
  finish?.()
  expect([isBusy.value, activity.beginSessionCompaction('bot', 'a')]).toEqual([true, undefined])
  // The event carries the sessions that are compacting now; "a" is no longer among them and
  // becomes free.
  happen('session_compaction', { session_ids: [] })
  expect([isBusy.value, activity.beginSessionCompaction('bot', '')]).toEqual([false, undefined])

  const old = activity.beginSessionCompaction('bot', 'a')
  activity.reset()
  activity.beginSessionCompaction('bot', 'a')
  // This function belongs to a compaction from before the reset. It must not end the newer one of
  // the same session.
  old?.()
  expect(isBusy.value).toBe(true)
})
