/** Event streams that stay open as long as a screen or store wants to hear of changes. */
import { isRecord } from '@/utils/records'
import { fetchSSEProblem } from './json-sse'

type OpenOptions = {
  signal: AbortSignal
  fetch: typeof fetch
  onSseError: (failure: unknown) => void
  sseMaxRetryAttempts: number
}

/**
 * Follows one connection to its end, for `useRetryingStream`. A connection that never came to an event fails, so that
 * each new try waits longer; one that was there and broke off ends like any other.
 */
export async function followLiveEvents<Event extends { type: string }>(
  open: (options: OpenOptions) => Promise<{ stream: AsyncIterable<unknown> }>,
  signal: AbortSignal,
  onEvent: (event: Event) => void,
): Promise<void> {
  // Abort at the end: leaving the loop early doesn't close the connection, and a page has few of them.
  const done = new AbortController()
  let failure: unknown = new Error('The stream ended before its first event')
  let isOpen = false

  try {
    const { stream } = await open({
      signal: AbortSignal.any([signal, done.signal]),
      sseMaxRetryAttempts: 1,
      onSseError: (error) => {
        failure = error
      },
      fetch: fetchSSEProblem,
    })
    for await (const event of stream) {
      isOpen = true
      if (isRecord(event) && typeof event.type === 'string') onEvent(event as Event)
    }
  } finally {
    done.abort()
  }
  if (!isOpen && !signal.aborted) throw failure
}
