/*
 * Tests how requests for attention are parsed and turned into notifications, one per session. A
 * fake desktop stands in for the screen: showing adds to a list, and the returned function removes
 * the entry again. The tests read that list to see what a user would have in view after a series
 * of requests.
 */
import { expect, it, vi } from 'vitest'
import type { AttentionNotificationPayload } from '../../shared/bridge'
import { createAttentionNotifications, parseNotification } from './attention'

/**
 * Pads the number to twelve digits, so `uuid(1)` ends in 000000000001 and different small numbers
 * give different valid ids.
 */
const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`
/**
 * Values are `unknown` so that tests can also pass wrong types, such as a null `notice`.
 */
const payload = (changes: Partial<Record<keyof AttentionNotificationPayload, unknown>> = {}) => ({
  botId: uuid(1),
  sessionId: uuid(2),
  attentionAt: '2026-01-01T10:00:00Z',
  title: 'Aurora · Launch mail',
  body: 'Waits for an answer',
  ...changes,
})

/** `open` lists what is on the screen now. */
function notifier() {
  // An object rather than a plain flag, so a test can change it after the notifier was created.
  const desktop = { canNotify: true }
  const open: { title: string; click: () => void }[] = []
  const navigate = vi.fn()
  const notify = createAttentionNotifications({
    show({ title }, click) {
      if (!desktop.canNotify) return undefined
      const notification = { title, click }
      open.push(notification)
      return () => void open.splice(open.indexOf(notification), 1)
    },
    navigate,
  })
  return { notify, desktop, open, navigate, titles: () => open.map(({ title }) => title) }
}

it.each([
  { title: 'x'.repeat(257) },
  { body: 'x'.repeat(1025) },
  { botId: 'aurora' },
  { sessionId: `${uuid(1)}/../settings` },
  { attentionAt: 'soon' },
  { notice: null },
  { scheduleId: 'daily' },
])('refuses a request with %j', (changes) => {
  // The unchanged payload must pass, so a refusal below can only come from the changed field.
  expect(parseNotification(payload())).toBeDefined()
  expect(parseNotification(payload(changes))).toBeUndefined()
})

it('shows each session once, and replaces its notification only by a newer one', () => {
  const { notify, titles } = notifier()
  notify(payload({ title: 'first' }))
  notify(payload({ title: 'same moment' }))
  notify(payload({ title: 'earlier', attentionAt: '2026-01-01T09:59:59Z' }))
  notify(payload({ title: 'of another session', sessionId: uuid(3) }))
  expect(titles()).toEqual(['first', 'of another session'])
  // With its offset this is 11:00:01 UTC, an hour and a second after the first. The old entry is
  // closed and the new one added, hence its place at the end.
  notify(payload({ title: 'later', attentionAt: '2026-01-01T12:00:01+01:00' }))
  expect(titles()).toEqual(['of another session', 'later'])
})

it('opens the session that was clicked', () => {
  const { notify, open, navigate } = notifier()
  notify(payload({ notice: true, scheduleId: uuid(4) }))
  open[0]!.click()
  expect(navigate).toHaveBeenCalledWith(`/bot/${uuid(1)}?session=${uuid(2)}&notice=1&schedule=${uuid(4)}`)
})

it('tries again for a session of which nothing could be shown', () => {
  const { notify, desktop, titles } = notifier()
  // A failed attempt must not count as shown, or the second request, with the same time, would be
  // dropped as no newer.
  desktop.canNotify = false
  notify(payload())
  desktop.canNotify = true
  notify(payload())
  expect(titles()).toHaveLength(1)
})

it('takes the notification away that is oldest, when there are too many', () => {
  const { notify, titles } = notifier()
  // Sessions share one time by default, so only the order of showing tells which is oldest.
  const ask = (session: number, attentionAt = payload().attentionAt) =>
    notify(payload({ sessionId: uuid(session), title: String(session), attentionAt }))
  for (let session = 1; session <= 1000; session++) ask(session)
  // Renewing session 1 moves it behind session 1000, which leaves session 2 as the oldest when
  // 1001 exceeds the limit.
  ask(1, '2026-01-01T11:00:00Z')
  ask(1001)
  expect(titles()).toHaveLength(1000)
  expect(titles()).not.toContain('2')
  expect(titles()).toContain('1')
})
