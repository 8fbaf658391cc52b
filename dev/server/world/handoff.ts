import { createHash, randomUUID } from 'node:crypto'
import { Failure } from '../core/failure'
import { liveSlice, type State } from '../core/state'

const HANDOFF_MS = 10 * 60_000

/** Sign-ins that ended in the system browser and wait for the desktop application that began them. */
const handoffs = liveSlice(() => new Map<string, { userId: string; challenge: string; expiresAt: number }>())

export function openHandoff(state: State, userId: string, challenge: string): string {
  const token = randomUUID()
  handoffs(state).set(token, { userId, challenge, expiresAt: Date.now() + HANDOFF_MS })
  return token
}

/** Answers the user's id, if `verifier` is the secret behind the challenge. A wrong one leaves the token valid. */
export function takeHandoff(state: State, token: string, verifier: string): string {
  const found = handoffs(state).get(token)
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  if (!found || found.expiresAt <= Date.now() || found.challenge !== challenge) {
    throw new Failure(400, 'INVALID_ARGUMENT', { field: 'handoff_token' })
  }
  handoffs(state).delete(token)
  return found.userId
}
