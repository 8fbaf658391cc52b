/** Which members of the team may do what with a bot. */
import { randomUUID } from 'node:crypto'
import type { UserAccessGrant } from '@tavro/sdk'
import type { Call } from '../core/call'
import { Failure, invalidField } from '../core/failure'
import { limitOf } from '../core/paging'
import { dataPlane, del, get, post, put } from '../core/route'
import type { State } from '../core/state'
import { users } from '../world/accounts'
import { type Bot, type BotGrant, expandPermissions } from '../world/bots'

function grantRecord(state: State, { id, userId, permissions }: BotGrant): UserAccessGrant {
  // A grant to the whole team keeps the word everyone in place of a user id, so there is no
  // account to look up.
  if (userId === 'everyone') return { id, subject_type: 'everyone', permissions }
  // An account that can't be found leaves the name fields undefined, and the grant is still
  // listed.
  const user = users(state).get(userId)
  return {
    id,
    subject_type: 'user',
    user_id: userId,
    permissions,
    user_display_name: user?.displayName,
    user_username: user?.username,
    user_avatar_url: user?.avatarUrl,
  }
}

/**
 * Offers the team's members except the given owner, who needs no grant. The route without a bot
 * passes the caller as that owner. The limit applies after filtering, so excluded users take up no
 * places.
 */
function candidates({ state, team, query }: Call, ownerId: string) {
  const members = [...users(state).values()].filter(({ id }) => team.members.has(id) && id !== ownerId)
  const items = members.map(({ id, displayName, username }) => ({ id, display_name: displayName, username }))
  return { items: items.slice(0, limitOf(query, 50)) }
}

function checkedPermissions(given: string[]) {
  // Anything but an array counts as empty and is refused like an empty list, so no grant is stored
  // without permissions.
  const permissions = expandPermissions(Array.isArray(given) ? given : [])
  if (permissions.length === 0) throw invalidField('permissions')
  return permissions
}

function grantOf(bot: Bot, id: string): BotGrant {
  // Only this bot's grants are searched, so a grant id belonging to another bot gives 404.
  const grant = bot.grants.find((known) => known.id === id)
  if (!grant) throw new Failure(404, 'bot_access.grant_not_found')
  return grant
}

const manage = { needs: 'manage' } as const

export default dataPlane(
  get('/bots/user-access/candidates', (call) => candidates(call, call.user.id)),
  get('/bots/{bot_id}/user-access/candidates', manage, (call) => candidates(call, call.bot.ownerId)),

  get('/bots/{bot_id}/user-access', manage, ({ state, bot }) => {
    // The owner's access isn't among the stored grants, so an entry is made up for the list and
    // put first.
    const owner = grantRecord(state, { id: 'owner', userId: bot.ownerId, permissions: ['manage'] })
    return { items: [{ ...owner, is_owner: true }, ...bot.grants.map((grant) => grantRecord(state, grant))] }
  }),

  post('/bots/{bot_id}/user-access', manage, (call) => {
    const { state, team, bot } = call
    const { subject_type, user_id = '', permissions } = call.body('subject_type', 'permissions')
    // A missing user_id becomes an empty string, which fails as a non-member unless the grant is
    // for everyone.
    if (subject_type !== 'everyone' && !team.members.has(user_id)) throw invalidField('user_id')
    const userId = subject_type === 'everyone' ? 'everyone' : user_id
    // Each subject has at most one grant, and the owner counts as having one. Changes to an
    // existing grant go through the put route.
    if (userId === bot.ownerId || bot.grants.some((grant) => grant.userId === userId))
      throw new Failure(409, 'bot_access.grant_exists')
    // The permissions are checked while the grant is being built, before the push, so a bad list
    // leaves the bot unchanged.
    const grant = { id: randomUUID(), userId, permissions: checkedPermissions(permissions) }
    bot.grants.push(grant)
    return grantRecord(state, grant)
  }),

  put('/bots/{bot_id}/user-access/{grant_id}', manage, (call) => {
    const grant = grantOf(call.bot, call.params.grant_id)
    // The new list replaces the old one; permissions not sent again are gone.
    grant.permissions = checkedPermissions(call.body('permissions').permissions)
    return grantRecord(call.state, grant)
  }),

  del('/bots/{bot_id}/user-access/{grant_id}', manage, ({ bot, params }) => {
    // grantOf throws on an unknown id before splice runs. Without it, indexOf would give -1 and
    // splice would remove the last grant.
    bot.grants.splice(bot.grants.indexOf(grantOf(bot, params.grant_id)), 1)
  }),
)
