/** The messaging accounts that people have linked to their own, by sending a one-time code to a bot. */
import { randomBytes, randomUUID } from 'node:crypto'
import type { ChannelIdentityBinding } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { dataPlane, del, get, post } from '../core/route'
import { liveSlice, slice, type State } from '../core/state'
import { people, users } from '../world/accounts'

const CODE_VALID_MS = 10 * 60_000
const CODE_USED_AFTER_MS = 10_000

function newBinding(channel_type: string, name = ''): ChannelIdentityBinding {
  return {
    id: randomUUID(),
    channel_identity_id: randomUUID(),
    channel_type,
    channel_subject_id: `U${randomBytes(4).toString('hex').toUpperCase()}`,
    channel_identity_display_name: name,
  }
}

/** By user id. */
const bindings = slice(
  'channel-identities',
  () => new Map<string, ChannelIdentityBinding[]>([[people.elena, [newBinding('slack', 'Elena K.')]]]),
)
/** By user id: a new code ends the former one. */
const codes = liveSlice(() => new Map<string, { token: string; expiresAt: number }>())

const bindingsOf = (state: State, userId: string) => bindings(state).get(userId) ?? []

function redeem(state: State, token: string, platform = 'telegram') {
  const [userId] = [...codes(state)].find(([, code]) => code.token === token && code.expiresAt > Date.now()) ?? []
  if (!userId) return { linked: false }
  codes(state).delete(userId)
  const binding = newBinding(platform, users(state).get(userId)?.displayName)
  bindings(state).set(userId, [...bindingsOf(state, userId), binding])
  return { linked: true }
}

export default dataPlane(
  get('/bots/{id}/channel/{platform}', () => ({ id: 'TEMP', channel_type: 'slack', disabled: false })),
  get('/users/me/channel-identities', ({ state, user }) => ({ items: bindingsOf(state, user.id) })),

  del('/users/me/channel-identities/{channel_identity_id}', ({ state, user, params }) => {
    const own = bindingsOf(state, user.id)
    const kept = own.filter(({ channel_identity_id }) => channel_identity_id !== params.channel_identity_id)
    if (kept.length === own.length) throw new Failure(404, 'http.not_found')
    bindings(state).set(user.id, kept)
  }),

  post('/users/me/channel-links', ({ state, user }) => {
    const code = { token: randomBytes(4).toString('hex').toUpperCase(), expiresAt: Date.now() + CODE_VALID_MS }
    codes(state).set(user.id, code)
    // No platform reaches this server.
    if (state.options.playsOutsiders) state.after(CODE_USED_AFTER_MS, () => redeem(state, code.token))
    return { token: code.token, expires_at: new Date(code.expiresAt).toISOString() }
  }),
)

export const commands = {
  /** Somebody sends `token` to a bot on `platform`. */
  'link-code': ({ token, platform }: { token: string; platform?: string }, state: State) => redeem(state, token, platform),
}
