import { randomUUID } from 'node:crypto'
import { slice, type State } from '../core/state'

export interface QueuedInput {
  item_id: string
  invocation_id: string
  text: string
  created_by_user_id: string
  created_at: string
}

export type QueueKind = 'steer' | 'follow-up'

/** Inputs that wait for a session's current reply: "steer" is added to it, "follow-up" is sent after it. */
export type Queues = Record<QueueKind, QueuedInput[]>

const queues = slice('queues', () => new Map<string, Queues>())

export function queuesOf(state: State, sessionId: string): Queues {
  const known = queues(state).get(sessionId) ?? { steer: [], 'follow-up': [] }
  queues(state).set(sessionId, known)
  return known
}

/**
 * Every accepted input, keyed by invocation id, so that a repeated request is recognised even after the input was sent.
 */
const accepted = slice('queued-invocations', () => new Map<string, { text: string; item: QueuedInput }>())

/** The input that this request made before; "conflict" when it had another text. */
export function acceptedInput(state: State, invocationId: string, text: string) {
  const known = accepted(state).get(invocationId)
  return known && known.text !== text ? 'conflict' : known?.item
}

export function acceptInput(state: State, invocationId: string, text: string, userId: string): QueuedInput {
  const item = {
    item_id: randomUUID(),
    invocation_id: invocationId,
    text,
    created_by_user_id: userId,
    created_at: new Date().toISOString(),
  }
  if (invocationId) accepted(state).set(invocationId, { text, item })
  return item
}
