/** API keys that wait for an agent which doesn't exist yet. No agent here calls a vendor, so the key is not kept. */
import { randomUUID } from 'node:crypto'
import type { AgentAuthorization } from '@tavro/sdk'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { dataPlane, del, get, post } from '../core/route'
import { slice } from '../core/state'
import { agentOf, API_KEY_KINDS } from '../world/agents'

const LIFETIME_MS = 30 * 60_000
/**
 * Counted per user, over authorizations that are neither claimed nor expired.
 */
const PENDING_LIMIT = 5

interface Staged {
  userId: string
  record: AgentAuthorization
  /**
   * The id of the agent that claimed the key. It stays set, so the same agent may repeat its claim
   * while others are refused.
   */
  claimedBy?: string
}

const staged = slice('agent-authorizations', () => new Map<string, Staged>())

/**
 * The one place where owner and expiry are tested. Through it, another user's authorization gives
 * the same 404 as one that has run out.
 */
const stagedBy = ({ state, user }: Pick<Call, 'state' | 'user'>) =>
  [...staged(state).values()].filter(
    ({ userId, record }) => userId === user.id && Date.parse(record.expires_at) > Date.now(),
  )

function authorizationOf(call: Pick<Call, 'state' | 'user'>, id: string): Staged {
  const found = stagedBy(call).find(({ record }) => record.id === id)
  if (!found) throw new Failure(404, 'agent_authorization.expired')
  return found
}

export default dataPlane(
  post('/agent-authorizations', (call) => {
    const { runtime, auth_kind, secret } = call.body('runtime', 'auth_kind', 'secret')
    if (API_KEY_KINDS.get(runtime) !== auth_kind || !secret.api_key?.trim())
      throw new Failure(400, 'agent_credential.request_invalid')
    // Tested before the new one is added: with four waiting the fifth is accepted, with five the
    // next gets 429.
    if (stagedBy(call).filter(({ claimedBy }) => !claimedBy).length >= PENDING_LIMIT)
      throw new Failure(429, 'agent_authorization.limit')
    const expires_at = new Date(Date.now() + LIFETIME_MS).toISOString()
    const record = { id: randomUUID(), runtime, auth_kind, status: 'ready', expires_at }
    staged(call.state).set(record.id, { userId: call.user.id, record })
    return record
  }),

  get('/agent-authorizations/{id}', (call) => authorizationOf(call, call.params.id).record),

  del('/agent-authorizations/{id}', (call) => {
    staged(call.state).delete(authorizationOf(call, call.params.id).record.id)
  }),

  post('/bots/{bot_id}/agents/{id}/credential/claim', { needs: 'manage' }, (call) => {
    const agent = agentOf(call.state, call.bot.id, call.params.id).record
    const authorization = authorizationOf(call, call.body('authorization_id').authorization_id)
    // The default makes an unclaimed authorization count as this agent's own, so one comparison
    // lets through both a first claim and a repeated one.
    const { record, claimedBy = agent.id } = authorization
    if (claimedBy !== agent.id) throw new Failure(409, 'agent_authorization.not_ready')
    if (record.runtime !== agent.runtime || agent.metadata.auth !== 'api_key')
      throw new Failure(409, 'agent_credential.incompatible')
    authorization.claimedBy = agent.id
    record.status = 'claimed'
    // Derived from the authorization's id, not drawn anew, so a repeated claim returns the same
    // credential id.
    agent.agent_credential_id = `credential-${record.id}`
    return { id: agent.agent_credential_id, auth_kind: record.auth_kind }
  }),
)
