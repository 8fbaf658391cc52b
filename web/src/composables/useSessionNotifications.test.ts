/*
 * Feeds arrivals to useSessionNotifications through a fake unread store and records every browser
 * notification it creates. Each test gets a fresh scope and fake timers, because delivery first
 * waits for other windows to answer. Stopping the scope afterwards removes the listener from the
 * shared set.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type EffectScope, effectScope, reactive, shallowReactive } from 'vue'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import { useSessionNotifications } from './useSessionNotifications'

type Entry = { sessionId: string; botId: string; title: string; kind: string; attentionAt: string }

const listeners = new Set<(entry: Entry) => void>()
const unread = shallowReactive({
  total: 0,
  entries: new Map<string, Entry>(),
  onAttention(listener: (entry: Entry) => void) {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
})
const settings = reactive({ active: true })
const push = vi.fn()
// Vitest moves these mocks above the imports, so they touch the constants only inside functions
// that are called later.
vi.mock('@/store/unread', () => ({ useUnreadStore: () => unread }))
vi.mock('@/store/notification-settings', () => ({ useNotificationSettings: () => settings }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => ({ bots: [{ id: 'b1', name: 'mira' }] }) }))
vi.mock('vue-router', () => ({ useRouter: () => ({ push }) }))
vi.mock('@/i18n', () => ({ i18n: { global: { t: (key: string) => key } } }))

type Shown = { title: string; options: object; onclick?: () => void; close: () => void }
const shown: Shown[] = []
/**
 * Stands in for the browser's class and keeps each instance, so that a test can read its options
 * and click it.
 */
class SystemNotification {
  close = vi.fn()
  constructor(
    public title: string,
    public options: object,
  ) {
    shown.push(this)
  }
}

let scope: EffectScope
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('Notification', SystemNotification)
  settings.active = true
  scope = effectScope()
  scope.run(useSessionNotifications)
})
afterEach(() => {
  scope.stop()
  shown.length = 0
  localStorage.clear()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * Puts the entry into the store before telling the listeners, since delivery checks that the store
 * still holds the same `attentionAt`.
 */
function arrive(entry: Partial<Entry> = {}, at = '2026-03-01T10:00:00Z') {
  const arrival = { sessionId: 's1', botId: 'b1', title: 'Prices', kind: 'reply', attentionAt: at, ...entry }
  unread.entries = new Map([[arrival.sessionId, arrival]])
  for (const listener of listeners) listener(arrival)
}
const titles = async () => {
  // Longer than the 120 ms allowed for an answer, but shorter than the 1000 ms before an arrival
  // is spoken.
  await vi.advanceTimersByTimeAsync(200)
  return shown.map(({ title }) => title)
}

it('names bot and session, and opens the session', async () => {
  arrive({ kind: 'update' })
  expect(await titles()).toEqual(['mira · Prices'])
  shown[0]!.onclick!()
  expect(push).toHaveBeenCalledWith('/bot/b1?session=s1&notice=1')
})

it('finds words for what it does not know', async () => {
  // No bot has this id and the title is empty, so both halves of the text fall back.
  arrive({ botId: 'gone', title: '' })
  expect(await titles()).toEqual(['Tavro · chat.untitledSession'])
})

it.each([
  ['was read meanwhile', () => (unread.entries = new Map())],
  ['belongs to somebody who signed out', () => notifyAuthSessionCleared('logout')],
  ['came as notifications were switched off', () => (settings.active = false)],
  ['came as the workspace was left', () => scope.stop()],
])('keeps quiet about a session that %s', async (_name, happen) => {
  arrive()
  // Falls within the 120 ms wait, so the arrival passes the first check and has to be stopped by
  // the one after it.
  await vi.advanceTimersByTimeAsync(50)
  happen()
  expect(await titles()).toEqual([])
})

it('shows an arrival that another tab has shown only when it is a newer one', async () => {
  // The same moment as the arrival in another spelling, so comparing the strings would not do: the
  // times are parsed.
  localStorage.setItem('tavro-notified:s1', '2026-03-01T10:00:00.000Z')
  arrive()
  expect(await titles()).toEqual([])
  // One second newer than the stored time, which is enough to be shown.
  arrive({}, '2026-03-01T10:00:01Z')
  expect(await titles()).toHaveLength(1)
  // It replaces the earlier one of its session, and has to be noticed all the same.
  expect(shown[0]!.options).toMatchObject({ tag: 'tavro:s1', renotify: true })
})
