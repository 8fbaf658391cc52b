/** The messaging accounts that users have linked to their own, by sending a one-time code to a bot. */
import { randomBytes, randomUUID } from 'node:crypto'
import type { ChannelIdentityBinding } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { dataPlane, del, get, post } from '../core/route'
import { liveSlice, type State } from '../core/state'
import { users } from '../world/accounts'
import { linkedIdentities } from '../world/channels/access'

const CODE_VALID_MS = 10 * 60_000
const CODE_USED_AFTER_MS = 10_000

/** One-time codes, keyed by user id: a new code ends the former one. */
const codes = liveSlice(() => new Map<string, { token: string; expiresAt: number }>())

const bindingsOf = (state: State, userId: string): ChannelIdentityBinding[] =>
  [...linkedIdentities(state).values()]
    .filter((identity) => identity.userId === userId)
    .map(({ id, channel, channel_subject_id, display_name }) => ({
      id: `link-${id}`,
      channel_identity_id: id,
      channel_type: channel,
      channel_subject_id,
      channel_identity_display_name: display_name,
    }))

function redeem(state: State, token: string, platform = 'telegram') {
  const [userId] =
    [...codes(state)].find(([, code]) => code.token === token && code.expiresAt > Date.now()) ?? []
  if (!userId) return { linked: false }
  codes(state).delete(userId)
  const id = randomUUID()
  const display_name = users(state).get(userId)?.displayName
  linkedIdentities(state).set(id, { id, userId, display_name, channel: platform, channel_subject_id: token })
  return { linked: true }
}

export default dataPlane(
  get('/users/me/channel-identities', ({ state, user }) => ({ items: bindingsOf(state, user.id) })),

  del('/users/me/channel-identities/{channel_identity_id}', ({ state, user, params }) => {
    const id = params.channel_identity_id
    if (linkedIdentities(state).get(id)?.userId !== user.id) throw new Failure(404, 'http.not_found')
    linkedIdentities(state).delete(id)
  }),

  post('/users/me/channel-links', ({ state, user }) => {
    const code = {
      token: randomBytes(4).toString('hex').toUpperCase(),
      expiresAt: Date.now() + CODE_VALID_MS,
    }
    codes(state).set(user.id, code)
    // No platform reaches this server, so the code is redeemed here.
    if (state.options.playsOutsiders) state.after(CODE_USED_AFTER_MS, () => redeem(state, code.token))
    return { token: code.token, expires_at: new Date(code.expiresAt).toISOString() }
  }),
)

export const commands = {
  /** Redeems `token` as if a user had sent it to a bot on `platform`. */
  'link-code': ({ token, platform }: { token: string; platform?: string }, state: State) =>
    redeem(state, token, platform),
}
