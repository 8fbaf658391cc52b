/*
 * Tracks which of a user's chats are unread, and tells the user's open pages when that changes.
 * Reads and changes both start from the chats that the user created on bots still within reach.
 * Marking a chat alters its times first and then publishes an event, which the event stream passes
 * on.
 */
import type { AttentionEvent } from '@tavro/sdk'
import { invalidField } from '../core/failure'
import { dataPlane, get, put } from '../core/route'
import type { State } from '../core/state'
import { botsFor } from '../world/bots'
import {
  type AttentionKind,
  attentionTopic,
  type Chat,
  chats,
  namedChat,
  publishAttention,
  raiseAttention,
  unreadItem,
} from '../world/chats'
import type { User } from '../world/accounts'

/** The sessions that this user started, on bots that are still within reach. */
function ownChats(state: State, teamId: string, user: User): Chat[] {
  // A set of ids, so the bots are worked out once and not again for each chat.
  const reachable = new Set(botsFor(state, teamId, user).map(({ id }) => id))
  return [...chats(state).values()].filter(
    ({ record }) => record.created_by_user_id === user.id && reachable.has(record.bot_id),
  )
}

export default dataPlane(
  get('/users/me/unread', ({ state, team, user }) => ({
    items: ownChats(state, team.id, user)
      .flatMap((chat) => unreadItem(chat) ?? [])
      .sort((a, b) => (a.attention_at < b.attention_at ? 1 : -1)),
  })),

  /** Read and unread only move forward, and the later of the two wins. */
  put('/users/me/read-state', (call) => {
    const { state, team, user } = call
    const { items } = call.body('items')
    const own = new Map(ownChats(state, team.id, user).map((chat) => [chat.record.id, chat]))
    const left = items.flatMap((change) => {
      const chat = own.get(change.session_id)
      // A session that isn't the user's own is skipped without an error, and the other changes
      // still apply.
      if (!chat) return []
      if (change.unread) markUnread(state, chat)
      else markRead(state, chat, change.through)
      // The reply holds the chats that are still unread after the change; those now read drop out.
      return unreadItem(chat) ?? []
    })
    return { items: left }
  }),

  get('/users/me/attention/events', async function* (call) {
    // Listening is asked for before the ready event goes out. In the other order, an event raised
    // between the two could be missed.
    const events = call.listen<AttentionEvent>(attentionTopic(call.team.id, call.user.id))
    yield { type: 'attention_ready' } as const
    yield* events
  }),
)

function markUnread(state: State, chat: Chat) {
  // Set before publishing, since the event is built from the chat as it then stands.
  chat.markedAt = new Date().toISOString()
  publishAttention(state, chat, {
    type: 'session_unread',
    ...unreadItem(chat),
  })
}

function markRead(state: State, chat: Chat, through = new Date().toISOString()) {
  if (Number.isNaN(Date.parse(through))) throw invalidField('through')
  // Brings the time into one form, in UTC and of equal length, because the comparisons below work
  // on text. A time of 12:00 at +02:00 becomes 10:00Z and sorts correctly.
  const readAt = new Date(through).toISOString()
  // An equal or earlier time changes nothing and sends no event, so a late request from another
  // page can't move the mark back.
  if (readAt <= (chat.readAt ?? '')) return
  chat.readAt = readAt
  // A mark set by hand after `readAt` survives: marked at 10:05 and read through 10:00, the chat
  // keeps its mark.
  if (chat.markedAt && chat.markedAt <= readAt) chat.markedAt = undefined
  publishAttention(state, chat, {
    type: 'session_read',
    session_id: chat.record.id,
    read_at: readAt,
  })
}

export const commands = {
  /** Makes a session need its user now: `{"session": ID or title, "kind": "reply"}`. */
  attention: ({ session, kind = 'reply' }: { session: string; kind?: AttentionKind }, state: State) => {
    const chat = namedChat(state, session)
    raiseAttention(state, chat, kind)
    return unreadItem(chat)
  },
}
