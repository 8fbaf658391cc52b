import { media } from '../chat/media'
import { Failure } from '../core/failure'
import { limitOf } from '../core/paging'
import { bytes } from '../core/reply'
import { dataPlane, get } from '../core/route'
import type { State } from '../core/state'
import { users } from '../world/accounts'
import { chatOf } from '../world/chats'
import type { SessionRecord, Turn } from '../world/session'

const PAGE_SIZE = 30

/** Names who wrote a message here: whoever began the chat, unless it says otherwise. */
function withAuthor(state: State, record: SessionRecord, turn: Turn): Turn {
  if (turn.role !== 'user' || turn.platform) return turn
  const sender_user_id = turn.sender_user_id ?? record.created_by_user_id
  const author = users(state).get(sender_user_id)
  return {
    ...turn,
    sender_user_id,
    sender_display_name: author?.displayName,
    sender_avatar_url: author?.avatarUrl,
  }
}

export default dataPlane(
  /** The newest turns, or those before a message; oldest first. */
  get('/bots/{bot_id}/messages', { needs: 'chat' }, ({ state, bot, query }) => {
    const { record, turns } = chatOf(state, bot, query.get('session_id') ?? '')
    const before = query.get('before_message_id') ?? query.get('before')
    const end = before ? turns.findIndex(({ id }) => id === before) : turns.length
    if (end < 0) throw new Failure(404, 'message.not_found')
    const limit = limitOf(query, PAGE_SIZE)
    return {
      items: turns.slice(Math.max(0, end - limit), end).map((turn) => withAuthor(state, record, turn)),
    }
  }),

  /** The turns around a message of a channel. */
  get('/bots/{bot_id}/messages/locate', { needs: 'chat' }, ({ state, bot, query }) => {
    const { turns } = chatOf(state, bot, query.get('session_id') ?? '')
    const wanted = query.get('external_message_id')
    const at = turns.findIndex(({ external_message_id: id }) => id !== undefined && id === wanted)
    if (at < 0) throw new Failure(404, 'message.not_found')
    const [before, after] = ['before', 'after'].map((name) => Number(query.get(name) ?? PAGE_SIZE)) as [
      number,
      number,
    ]
    return {
      items: turns.slice(Math.max(0, at - before), at + after + 1),
      target_id: turns[at]?.id,
      target_external_message_id: wanted ?? '',
    }
  }),

  get('/bots/{bot_id}/media/{content_hash}', ({ state, params }) => {
    const stored = media(state).get(params.content_hash)
    if (!stored) throw new Failure(404, 'http.not_found')
    return bytes(stored.bytes, stored.mime, {
      'Cache-Control': 'private, max-age=31536000, immutable',
      // Users can send any file. A drawing or a page must not act as this origin when it is opened.
      'Content-Security-Policy': "sandbox; default-src 'none'; style-src 'unsafe-inline'",
      'X-Content-Type-Options': 'nosniff',
    })
  }),
)
