/** The sessions that need the signed-in user, over all bots of the current team. */
import { getUsersMeAttentionEvents, getUsersMeUnread, putUsersMeReadState } from '@tavro/sdk'
import { isRecord } from '@/lib/api-error'
import { fetchSSEProblem } from '@/lib/json-sse'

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

/** The server sends something well within this time; the desktop shell uses the same limit. */
const SILENCE_LIMIT_MS = 120_000
const SILENCE_CHECK_MS = 10_000

const itemsOf = (answer: unknown) => (answer as { items?: UnreadItem[] } | undefined)?.items ?? []

export async function fetchUnreadSessions(): Promise<UnreadItem[]> {
  return itemsOf((await getUsersMeUnread({ throwOnError: true })).data)
}

/** Answers which of these sessions are unread now. */
export async function setReadState(changes: ReadStateChange[]): Promise<UnreadItem[]> {
  return itemsOf((await putUsersMeReadState({ body: { items: changes }, throwOnError: true })).data)
}

/**
 * Follows one connection to its end. A connection that never came to an event fails, so that whoever tries again
 * waits longer each time; one that was there and broke off ends like any other.
 */
export async function streamUserAttentionEvents(
  signal: AbortSignal,
  onEvent: (event: AttentionEvent) => void,
): Promise<void> {
  // Leaving the loop early doesn't close the connection, and a page has few of them.
  const done = new AbortController()
  let failure: unknown = new Error('The attention stream ended before its first event')
  let isOpen = false

  // A connection that was lost while the computer slept never ends by itself.
  let heardAt = Date.now()
  const noteBytes = () =>
    new TransformStream<Uint8Array, Uint8Array>({
      transform(bytes, controller) {
        heardAt = Date.now()
        controller.enqueue(bytes)
      },
    })
  const silenceCheck = setInterval(() => {
    if (Date.now() - heardAt >= SILENCE_LIMIT_MS) done.abort(new Error('The attention stream fell silent'))
  }, SILENCE_CHECK_MS)

  try {
    const { stream } = await getUsersMeAttentionEvents({
      signal: AbortSignal.any([signal, done.signal]),
      sseMaxRetryAttempts: 1,
      onSseError: (error) => {
        failure = error
      },
      fetch: async (input, init) => {
        const answer = await fetchSSEProblem(input, init)
        return new Response(answer.body?.pipeThrough(noteBytes()), answer)
      },
    })
    for await (const event of stream) {
      isOpen = true
      if (isTypedEvent(event)) onEvent(event)
    }
  } finally {
    clearInterval(silenceCheck)
    done.abort()
  }
  if (!isOpen && !signal.aborted) throw failure
}

const isTypedEvent = (value: unknown): value is AttentionEvent =>
  isRecord(value) && typeof value.type === 'string'
