/** The sessions that need the signed-in user, over all bots of the current team. */
import { getUsersMeAttentionEvents, getUsersMeUnread, putUsersMeReadState } from '@tavro/sdk'
import { followLiveEvents } from '@/lib/live-events'

export type UnreadItem = {
  session_id: string
  bot_id: string
  title?: string
  attention_kind: string
  attention_at: string
  read_through?: string
  marked?: boolean
  schedule_id?: string
}

export type ReadStateChange =
  { session_id: string; unread: true } | { session_id: string; unread: false; through: string }

export type AttentionEvent =
  /** The first event of every connection. */
  | { type: 'attention_ready' }
  /** The server left out events of this connection. */
  | { type: 'dropped' }
  | ({ type: 'session_attention' | 'session_unread' } & UnreadItem)
  | { type: 'session_read'; session_id: string; read_at: string }

const itemsOf = (answer: unknown) => (answer as { items?: UnreadItem[] } | undefined)?.items ?? []

export async function fetchUnreadSessions(): Promise<UnreadItem[]> {
  return itemsOf((await getUsersMeUnread({ throwOnError: true })).data)
}

/** Answers which of these sessions are unread now. */
export async function setReadState(changes: ReadStateChange[]): Promise<UnreadItem[]> {
  return itemsOf((await putUsersMeReadState({ body: { items: changes }, throwOnError: true })).data)
}

export const streamUserAttentionEvents = (signal: AbortSignal, onEvent: (event: AttentionEvent) => void) =>
  followLiveEvents(getUsersMeAttentionEvents, signal, onEvent)
