import type { AttentionNotificationPayload } from '../../shared/bridge'
import { openRoute } from './renderer-navigation'
import type { Shell } from '../shell'

const MAX_SESSIONS = 1000
const MAX_TITLE_LENGTH = 256
const MAX_BODY_LENGTH = 1024
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i

const isId = (value: unknown) => typeof value === 'string' && UUID.test(value)
const isText = (value: unknown, limit: number) => typeof value === 'string' && value.length <= limit

/** The page's request; undefined if any of its fields is invalid. */
export function parseNotification(value: unknown): AttentionNotificationPayload | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const payload = value as AttentionNotificationPayload
  const { botId, sessionId, attentionAt, title, body, notice, scheduleId } = payload
  const isValid =
    isId(botId) &&
    isId(sessionId) &&
    typeof attentionAt === 'string' &&
    Number.isFinite(Date.parse(attentionAt)) &&
    isText(title, MAX_TITLE_LENGTH) &&
    isText(body, MAX_BODY_LENGTH) &&
    (notice === undefined || typeof notice === 'boolean') &&
    (scheduleId === undefined || isId(scheduleId))
  return isValid ? payload : undefined
}

function notificationPath({ botId, sessionId, notice, scheduleId }: AttentionNotificationPayload) {
  const query = new URLSearchParams({ session: sessionId })
  if (notice) query.set('notice', '1')
  if (scheduleId) query.set('schedule', scheduleId)
  return `/bot/${botId}?${query}`
}

export interface AttentionHooks {
  /** Answers a function that takes the notification away; nothing when none can be shown. */
  show: (payload: AttentionNotificationPayload, onClick: () => void) => (() => void) | undefined
  navigate: (path: string) => void
}

/** One notification for each session: a newer one takes the place of the one before. */
export function createAttentionNotifications({ show, navigate }: AttentionHooks) {
  /** In the order of the notifications, the oldest first. */
  const shown = new Map<string, { at: number; close: () => void }>()

  function forget(sessionId: string) {
    shown.get(sessionId)?.close()
    shown.delete(sessionId)
  }

  return function notify(raw: unknown) {
    const payload = parseNotification(raw)
    if (!payload) return
    const at = Date.parse(payload.attentionAt)
    // The same session may come in either letter case.
    const sessionId = payload.sessionId.toLowerCase()
    if ((shown.get(sessionId)?.at ?? -Infinity) >= at) return
    const close = show(payload, () => navigate(notificationPath(payload)))
    if (!close) return
    forget(sessionId)
    shown.set(sessionId, { at, close })
    const [oldest] = shown.keys()
    if (shown.size > MAX_SESSIONS && oldest) forget(oldest)
  }
}

/** Notifications for sessions that need the user, and the badge. */
export function registerAttention({ platform, chat, channels }: Shell) {
  const notify = createAttentionNotifications({
    show: ({ title, body }, onClick) => platform.notify?.({ title, body }, onClick),
    navigate: (path) => void openRoute(chat, path),
  })
  channels.handle('desktop:notify', (_window, payload) => notify(payload))
  channels.handle('desktop:set-badge-count', (_window, count) => {
    if (Number.isSafeInteger(count) && (count as number) >= 0) platform.setBadgeCount?.(count as number)
  })
}
