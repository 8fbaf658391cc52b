/** The sessions that need the signed-in user, over all bots of the current team. */
import {
  type AttentionEvent,
  getUsersMeAttentionEvents,
  getUsersMeUnread,
  putUsersMeReadState,
  type ReadStateChange,
  type UnreadItem,
} from '@tavro/sdk'
import { followLiveEvents } from '@/lib/live-events'

export type { AttentionEvent, ReadStateChange, UnreadItem }

export async function fetchUnreadSessions(): Promise<UnreadItem[]> {
  const { data } = await getUsersMeUnread({ throwOnError: true })
  return data.items ?? []
}

/** Marks sessions as read or unread, and resolves to those that are unread now. */
export async function setReadState(changes: ReadStateChange[]): Promise<UnreadItem[]> {
  const { data } = await putUsersMeReadState({ body: { items: changes }, throwOnError: true })
  return data.items ?? []
}

export const streamUserAttentionEvents = (signal: AbortSignal, onEvent: (event: AttentionEvent) => void) =>
  followLiveEvents(getUsersMeAttentionEvents, signal, onEvent)
