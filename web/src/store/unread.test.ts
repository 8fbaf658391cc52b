/*
 * The tests drive the unread store through a fake server whose calls stay pending until a test
 * answers or fails them, so the order of answers and live events is under the test's control. A
 * test starts the store, directly or through `startWith`, and passes live events in through
 * `server.send`. The outcome is read from what the store exposes. The fake server is shared, so
 * its queues are emptied before each test, and each test gets a store from a new Pinia.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AttentionEvent, ReadStateChange, UnreadItem } from '@/composables/api/attention-api'
import { settled } from '@/utils/time.fixtures'
import { useUnreadStore } from './unread'

/** The server: each call waits until the test answers it. */
const server = vi.hoisted(() => ({
  summaries: [] as { answer: (items: UnreadItem[]) => void; fail: (error: Error) => void }[],
  readStates: [] as {
    changes: ReadStateChange[]
    answer: (items: UnreadItem[]) => void
    fail: (error: Error) => void
  }[],
  // Does nothing until the mocked stream starts and puts the store's event callback here.
  send: (_event: AttentionEvent) => {},
}))
// Vitest moves this mock above the imports, which is why `server` has to come from `vi.hoisted`.
vi.mock('@/composables/api/attention-api', () => ({
  fetchUnreadSessions: () => new Promise((answer, fail) => server.summaries.push({ answer, fail })),
  setReadState: (changes: ReadStateChange[]) =>
    new Promise((answer, fail) => server.readStates.push({ changes, answer, fail })),
  // The promise never settles, so the stream neither ends nor gives cause for a retry. The signal
  // is ignored: a stopped stream's callback can still be called.
  streamUserAttentionEvents: (_signal: AbortSignal, onEvent: (event: AttentionEvent) => void) => {
    server.send = onEvent
    return new Promise(() => {})
  },
}))

const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 12, minute)).toISOString()
/**
 * Without `read_through` the store falls back to `attention_at`, so one minute sets both the
 * attention time and how far reading must reach.
 */
const item = (session: string, minute: number, more: Partial<UnreadItem> = {}): UnreadItem => ({
  session_id: session,
  bot_id: 'atlas',
  attention_kind: 'reply',
  attention_at: at(minute),
  ...more,
})
const attention = (...args: Parameters<typeof item>) =>
  ({ type: 'session_attention', ...item(...args) }) as const

let store: ReturnType<typeof useUnreadStore>
const shown = () => store.inbox.map(({ sessionId }) => sessionId)

/** The store with these sessions, live. */
async function startWith(...items: UnreadItem[]) {
  store.start()
  // `start` asks for the summary synchronously, so the request is already queued here.
  server.summaries.at(-1)!.answer(items)
  await settled()
}

beforeEach(() => {
  server.summaries.length = 0
  server.readStates.length = 0
  // The store logs the failures that some tests provoke.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  setActivePinia(createPinia())
  store = useUnreadStore()
})
afterEach(() => {
  store.stop()
  vi.useRealTimers()
})

it('tells listeners of live attention once, and never of what was there before', async () => {
  const heard = vi.fn()
  store.onAttention(heard)
  await startWith(item('a', 1))
  // The summary already noted minute 1 for `a`, and only a later time counts as new attention. The
  // second event for `b` is dropped for the same reason.
  server.send(attention('a', 1))
  server.send(attention('b', 2))
  server.send(attention('b', 2))
  expect(heard.mock.calls.map(([entry]) => entry.sessionId)).toEqual(['b'])
  expect(shown()).toEqual(['b', 'a'])
})

it('keeps what happens while a slower summary is on its way', async () => {
  await startWith(item('read', 1), item('old', 1))
  // Makes the store ask for a second summary. The two events after it are recorded as changes and
  // applied over that answer, which still lists `read` and lacks `new`.
  server.send({ type: 'dropped' })
  server.send({ type: 'session_read', session_id: 'read', read_at: at(1) })
  server.send(attention('new', 5))
  server.summaries.at(-1)!.answer([item('read', 1), item('old', 1)])
  await settled()
  expect(shown()).toEqual(['new', 'old'])
})

it('shows the newest summary, whichever comes first', async () => {
  store.start()
  // Asks for a second summary while the one from `start` is pending. The first answer then arrives
  // last and is discarded.
  server.send({ type: 'attention_ready' })
  const [first, second] = server.summaries
  second!.answer([item('now', 2)])
  await settled()
  first!.answer([item('then', 1)])
  await settled()
  expect(shown()).toEqual(['now'])
})

it('keeps a session that needed the person again after what was read', async () => {
  await startWith(item('a', 1))
  server.send(attention('a', 5))
  // Reading up to minute 3 does not cover attention at minute 5. Reading up to minute 5 does,
  // since equal times count as read.
  server.send({ type: 'session_read', session_id: 'a', read_at: at(3) })
  expect(store.isUnread('a')).toBe(true)
  server.send({ type: 'session_read', session_id: 'a', read_at: at(5) })
  expect(store.isUnread('a')).toBe(false)
})

it('reads one moment of a session with one request', async () => {
  await startWith(item('a', 1))
  void store.markRead('a')
  // Session and time match the pending request, so no second one is sent. Attention at minute 5
  // makes a new key, and with it a new request.
  const request = store.markRead('a')
  expect(server.readStates.map(({ changes }) => changes)).toEqual([
    [{ session_id: 'a', unread: false, through: at(1) }],
  ])
  server.send(attention('a', 5))
  void store.markRead('a')
  expect(server.readStates).toHaveLength(2)

  // This answer covers reading up to minute 1 only, so the entry from minute 5 stays. When the
  // second request fails, the entry is no longer hidden.
  server.readStates[0]!.answer([])
  await request
  expect(store.entries.has('a')).toBe(true)
  server.readStates[1]!.fail(new Error('offline'))
  await settled()
  expect(store.isUnread('a')).toBe(true)
})

it('keeps a question until it is answered', async () => {
  await startWith(item('asks', 2, { attention_kind: 'needs_input' }), item('b', 1))
  const marking = store.markAllRead()
  expect(shown()).toEqual(['asks'])
  server.readStates[0]!.answer([])
  expect(await marking).toEqual(['b'])

  // An answer at minute 1 is older than the question from minute 2 and changes nothing. At minute
  // 3 the entry is hidden at once, although the request is still unanswered.
  store.markAnswered('asks', at(1))
  expect(shown()).toEqual(['asks'])
  store.markAnswered('asks', at(3))
  expect(shown()).toEqual([])
})

it('shows nothing that is being marked as read, unless that fails', async () => {
  await startWith(item('a', 1), item('b', 2))
  server.send(attention('a', 5))
  void store.markRead('a')
  // `a` is still among the entries but is filtered out while its request is pending. After the
  // failure it leads the list again, with minute 5 against 2.
  expect([store.total, store.isUnread('a'), ...shown()]).toEqual([1, false, 'b'])
  server.readStates[0]!.fail(new Error('offline'))
  await settled()
  expect([store.total, store.isUnread('a'), ...shown()]).toEqual([2, true, 'a', 'b'])
})

it('brings back what could not be marked as read, as it is by now', async () => {
  await startWith(item('a', 1), item('b', 2), item('c', 3))
  const marking = store.markAllRead()
  expect(store.total).toBe(0)
  server.send(attention('b', 7, { title: 'newer' }))
  server.send({ type: 'session_read', session_id: 'c', read_at: at(3) })
  // Only `a` is put back: `b` already has a newer entry, and `c` was read up to its minute 3 in
  // the meantime.
  server.readStates[0]!.fail(new Error('offline'))
  await expect(marking).rejects.toThrow('offline')
  expect(shown()).toEqual(['b', 'a'])
  expect(store.entries.get('b')?.title).toBe('newer')
})

it('drops everything of the former team', async () => {
  await startWith(item('a', 1))
  const marking = store.markSessionsRead(['a'])
  // Kept because the next `start` replaces `server.send`. Neither the old stream's event nor the
  // failed request may bring an entry into the new run.
  const formerStream = server.send
  store.reset()
  store.start()
  formerStream(attention('b', 5))
  server.readStates[0]!.fail(new Error('offline'))
  await expect(marking).rejects.toThrow('offline')
  expect(store.total).toBe(0)
})

it('folds the runs of a schedule into the row of the newest', async () => {
  const run = { schedule_id: 'nightly' }
  // By time the order is b (4), r2 (3), a (2), r1 (1), r3 (0). The schedule's row takes the place
  // of r2, its newest run, and so comes before `a`.
  await startWith(item('r1', 1, run), item('a', 2), item('r2', 3, run), item('b', 4), item('r3', 0, run))
  expect(store.inboxGroups.map(({ key, entries }) => [key, entries.map((each) => each.sessionId)])).toEqual([
    ['b', ['b']],
    ['schedule:nightly', ['r2', 'r1', 'r3']],
    ['a', ['a']],
  ])
  expect(store.bySchedule.get('nightly')).toHaveLength(3)
  expect(store.countByBot.get('atlas')).toBe(5)
})

it('calls only live attention fresh, and only for two seconds', async () => {
  // The fake timers replace `Date` as well, so freshness follows the advanced time: 1999 ms is
  // still fresh, 2000 ms is not.
  vi.useFakeTimers()
  store.start()
  server.send(attention('a', 1))
  vi.advanceTimersByTime(1999)
  expect(store.isFresh('a', at(1))).toBe(true)
  vi.advanceTimersByTime(1)
  expect(store.isFresh('a', at(1))).toBe(false)
})

it('calls a session as it is called now', async () => {
  await startWith(item('a', 1, { title: 'Old' }), item('b', 1, { title: 'Other' }))
  // A session without a title keeps its old one, and the unknown `c` adds no entry.
  store.takeTitles([{ id: 'a', title: 'New' }, { id: 'b' }, { id: 'c', title: 'Read' }])
  expect(store.inbox.map(({ title }) => title)).toEqual(['New', 'Other'])
})
