/*
 * Checks how a reload of the first page of sessions treats calls and changes that come while it is
 * loading. The coordinator runs over a real session list, and its fetch is a stub that puts each
 * request into `requests` unanswered. A test starts a reload, changes something, then settles the
 * requests by hand. What counts is the ids in the list, its cursor and the number of requests.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import {
  type ChatRefreshCoordinator,
  createChatRefreshCoordinator,
  createSessionListSnapshot,
} from './list-refresh'
import { createSessionList, type SessionList } from './session-list'
import { pendingAnswer } from '../transcript/transcript.fixtures'
import type { SessionsPage } from '../types'

const currentBotId = ref('bot')
let list: SessionList
let coordinator: ChatRefreshCoordinator
let requests: ReturnType<typeof pendingAnswer<SessionsPage>>[]

beforeEach(() => {
  currentBotId.value = 'bot'
  requests = []
  list = createSessionList({ currentBotId, sessionId: ref(null), messages: ref([]) })
  coordinator = createChatRefreshCoordinator({
    selection: { currentBotId },
    sessions: list,
    api: {
      fetchSessions() {
        requests.push(pendingAnswer())
        return requests.at(-1)!.promise
      },
    },
    applySessionsSnapshot: createSessionListSnapshot(list),
  })
})

const page = (...ids: string[]): SessionsPage => ({ items: ids.map((id) => ({ id })), nextCursor: 'more' })
const ids = () => list.sessions.value.map(({ id }) => id)

it('asks once more for all who asked meanwhile', async () => {
  // The first call sends a request at once; the next two find it running, mark it dirty and share
  // its promise. The empty bot id returns without a request, so four calls end in two fetches.
  const done = Promise.all(['bot', 'bot', 'bot', ''].map(coordinator.refreshSessionsList))
  requests[0]!.resolve(page('old'))
  await vi.waitFor(() => expect(requests).toHaveLength(2))
  expect(ids()).toEqual([])
  requests[1]!.resolve(page('new'))
  await done
  expect([ids(), list.sessionsCursor.value, requests.length]).toEqual([['new'], 'more', 2])
})

it.each([
  ['keeps older pages that join on, without what is gone from the first', ['new', 'b'], 'new b c d', 'third'],
  ['starts again when more is new than one page holds', ['newer', 'new'], 'newer new', 'more'],
])('%s', async (_case, first, listed, cursor) => {
  // Page "new, b" ends in b, found at index 1, so c and d stay with cursor "third", and a is gone.
  // Page "newer, new" ends in an id that is not loaded, so nothing older stays and the page's own
  // cursor "more" is taken.
  list.replaceSessions(page('a', 'b', 'c', 'd').items)
  list.sessionsCursor.value = 'third'
  const done = coordinator.refreshSessionsList('bot')
  requests[0]!.resolve(page(...first))
  await done
  expect([ids().join(' '), list.sessionsCursor.value]).toEqual([listed, cursor])
})

it('never undoes what changed here while the page was on its way', async () => {
  const done = coordinator.refreshSessionsList('bot')
  // This changes the list's revision, so the page requested before it is not applied and a second
  // request follows.
  list.upsertSession({ id: 'made here' })
  requests[0]!.resolve(page('old'))
  await vi.waitFor(() => expect(requests).toHaveLength(2))
  expect(ids()).toEqual(['made here'])
  requests[1]!.resolve(page('made here', 'old'))
  await done
  expect(ids()).toEqual(['made here', 'old'])
})

it.each<[string, () => void]>([
  ['another bot', () => (currentBotId.value = 'other')],
  ['a new start', () => coordinator.resetRefreshCoordinator()],
])('drops the page after %s', async (_name, moveOn) => {
  const done = coordinator.refreshSessionsList('bot')
  moveOn()
  requests[0]!.resolve(page('late'))
  await done
  expect(ids()).toEqual([])
})

it('asks once more also when the first answer never came', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const done = Promise.all(['bot', 'bot'].map(coordinator.refreshSessionsList))
  requests[0]!.reject(new Error('no answer'))
  await vi.waitFor(() => expect(requests).toHaveLength(2))
  requests[1]!.resolve(page('new'))
  await done
  expect(ids()).toEqual(['new'])
})

it('leaves the list alone when it fails, and can be asked again', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  list.replaceSessions([{ id: 'a' }])
  const done = coordinator.refreshSessionsList('bot')
  requests[0]!.reject(new Error('offline'))
  await done
  expect([ids(), logged.mock.calls[0]?.[0]]).toEqual([['a'], 'Failed to refresh sessions:'])
  // The failed reload has left the coordinator's map, so this call sends a request of its own.
  void coordinator.refreshSessionsList('bot')
  expect(requests).toHaveLength(2)
})
