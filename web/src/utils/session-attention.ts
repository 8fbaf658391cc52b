/** Sessions that need attention: the address of one, and which need is the most urgent. */
/** What to reveal in a session that the user opens. */
export type AttentionFocus = {
  /** The notice that the session's run raised. */
  notice?: boolean
  /** The schedule that ran. */
  scheduleId?: string
}

export function sessionAttentionPath(botId: string, sessionId: string, focus: AttentionFocus = {}): string {
  const query = new URLSearchParams({ session: sessionId })
  if (focus.notice) query.set('notice', '1')
  if (focus.scheduleId) query.set('schedule', focus.scheduleId)
  return `/bot/${encodeURIComponent(botId)}?${query}`
}

export const attentionFocusOf = ({ kind, scheduleId }: { kind: string; scheduleId?: string }) => ({
  notice: kind === 'update',
  scheduleId,
})

type SessionOrigin = { created_by_user_id?: string; type?: string; channel_type?: string }

/** Only a user's own sessions can be unread, and only those that are held in the app. The server decides alike. */
export function canHoldUnread(session: SessionOrigin, userId: string | null | undefined): boolean {
  if (!userId || session.created_by_user_id !== userId) return false
  if (!['chat', 'acp_agent', 'schedule'].includes(session.type ?? '')) return false
  return !session.channel_type || session.channel_type === 'local'
}

/** What waits for an answer stays unread until it has one. */
export const awaitsAnswer = (entry: { kind: string } | undefined) => entry?.kind === 'needs_input'

export const URGENCY: Record<string, number> = { failed: 3, needs_input: 2, update: 1, reply: 1, marked: 1 }

/** The catalog key of a kind's label. A kind that only a newer server knows reads as an update. */
export const attentionLabelKey = (kind: string) =>
  `notifications.kind.${Object.hasOwn(URGENCY, kind) ? kind : 'update'}`

const urgencyOf = (kind: string) => URGENCY[kind] ?? 0

/** Of kinds that are equally urgent, the earliest one. */
export const mostUrgentKind = (kinds: readonly string[]): string | null =>
  kinds.reduce<string | null>(
    (most, kind) => (most !== null && urgencyOf(kind) <= urgencyOf(most) ? most : kind),
    null,
  )

export function attentionBadgeVariant(kinds: readonly string[]): 'destructive' | 'warning' | 'brand' {
  const kind = mostUrgentKind(kinds)
  if (kind === 'failed') return 'destructive'
  return kind === 'needs_input' ? 'warning' : 'brand'
}
