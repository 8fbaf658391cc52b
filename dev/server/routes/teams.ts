/*
 * Lists, creates, changes and deletes teams and manages their members, with a command that edits a
 * team directly. Handlers for a single team find it by the id in the path, check the caller's role
 * where the action needs it, and then change the shared team object in place, so no save step
 * follows. Answers that describe a team also carry the caller's own role in it. Ownership moves
 * through its own route, and the removal checks keep a team from losing its last owner.
 */
import { randomUUID } from 'node:crypto'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { controlPlane, del, get, patch, post, put } from '../core/route'
import type { State } from '../core/state'
import { findUser, type User, users } from '../world/accounts'
import {
  managesTeam,
  memberTeam,
  newTeam,
  roleIn,
  runtimeStatus,
  type Team,
  TEAM_ROLES,
  teamRecord,
  type TeamRole,
  teams,
} from '../world/teams'

const PROVISIONING_MS = 8000
const NAME_LIMIT = 100
/**
 * One to 63 characters: one at the start, up to 61 between and one at the end. A hyphen may only
 * stand inside, so "a-b" passes while "-ab" and "ab-" fail.
 */
const SLUG = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/

const membership = (team: Team, user: User) => ({ team: teamRecord(team), role: roleIn(team, user) })

/**
 * Joins the team's membership with the account of the same id. If either is missing, its fields
 * are undefined and the record is still returned.
 */
function memberRecord(state: State, team: Team, userId: string) {
  const user = users(state).get(userId)
  const member = team.members.get(userId)
  return {
    team_id: team.id,
    user_id: userId,
    role: member?.role,
    joined_at: member?.joinedAt,
    user: { id: userId, username: user?.username, email: user?.email },
    user_profile: { display_name: user?.displayName, avatar_url: user?.avatarUrl },
  }
}

const teamOf = (call: Call & { params: { team_id: string } }) =>
  memberTeam(call.state, call.user, call.params.team_id, 'control')

/**
 * For actions reserved to the owner; an admin gets 403 here, although managesTeam decides the
 * member routes.
 */
function ownedTeam(call: Call & { params: { team_id: string } }) {
  const team = teamOf(call)
  if (roleIn(team, call.user) !== 'TEAM_ROLE_OWNER') throw new Failure(403, 'INSUFFICIENT_TEAM_PERMISSIONS')
  return team
}

/** The membership of anybody but the owner, who can't be removed or changed until the ownership moves on. */
function otherMember(team: Team, userId: string) {
  const member = team.members.get(userId)
  if (!member) throw new Failure(404, 'USER_NOT_FOUND')
  if (member.role === 'TEAM_ROLE_OWNER') throw new Failure(409, 'CANNOT_REMOVE_OWNER')
  return member
}

interface TeamChange {
  name?: string
  avatar_url?: string
  description?: string
}

/**
 * The length counts before trimming, so 99 letters with a space on each side make 101 and fail.
 * The trimmed name is what callers store.
 */
function checkName(name: string) {
  if (!name.trim() || name.length > NAME_LIMIT) throw new Failure(400, 'INVALID_ARGUMENT', { field: 'name' })
  return name.trim()
}

export default controlPlane(
  get('/teams', ({ state, user }) => ({
    teams: [...teams(state).values()]
      .filter(({ members }) => members.has(user.id))
      .map((team) => membership(team, user)),
  })),

  post('/teams', (call) => {
    const { state, user } = call
    const { name, slug } = call.body<{ name: string; slug: string }>('name', 'slug')
    const all = [...teams(state).values()]
    if (!user.teamCreationAllowed) throw new Failure(403, 'TEAM_CREATION_NOT_ALLOWED')
    if (!SLUG.test(slug)) throw new Failure(400, 'INVALID_ARGUMENT', { field: 'slug' })
    if (all.some((team) => team.slug === slug)) throw new Failure(409, 'TEAM_SLUG_TAKEN')
    // A user may own one free team. Being a plain member or admin of other free teams doesn't
    // count against it.
    if (all.some((team) => team.freePlan && roleIn(team, user) === 'TEAM_ROLE_OWNER')) {
      throw new Failure(409, 'FREE_TEAM_LIMIT_REACHED')
    }
    // checkName throws before the team enters the map, so a bad name leaves nothing behind.
    const team = newTeam(randomUUID(), checkName(name), slug, user.id)
    team.readyAt = Date.now() + PROVISIONING_MS
    teams(state).set(team.id, team)
    return membership(team, user)
  }),

  patch('/teams/{team_id}', (call) => {
    const team = ownedTeam(call)
    const { name, avatar_url, description } = call.body<TeamChange>()
    // The name is checked before any field changes, so a refused request changes nothing. For the
    // other two, absent or null keeps the old value, while an empty string replaces it.
    if (name !== undefined) team.name = checkName(name)
    team.avatarUrl = avatar_url ?? team.avatarUrl
    team.description = description ?? team.description
    return membership(team, call.user)
  }),

  del('/teams/{team_id}', (call) => {
    const team = ownedTeam(call)
    // Only a team on the free plan can be deleted; a paid one answers 409.
    if (!team.freePlan) throw new Failure(409, 'TEAM_HAS_ACTIVE_SUBSCRIPTION')
    teams(call.state).delete(team.id)
  }),

  get('/teams/{team_id}/runtime', (call) => {
    const team = teamOf(call)
    const status = runtimeStatus(team)
    if (status === 'MISSING') throw new Failure(404, 'TEAM_NOT_FOUND')
    return { team_id: team.id, status, request_id: call.requestId }
  }),

  put('/teams/{team_id}/owner', (call) => {
    const team = ownedTeam(call)
    const { new_owner_user_id } = call.body<{ new_owner_user_id: string }>('new_owner_user_id')
    const next = team.members.get(new_owner_user_id)
    if (!next) throw new Failure(404, 'USER_NOT_FOUND')
    const former = team.members.get(call.user.id)
    // The former owner steps down before the new one is raised. The order matters when owners name
    // themselves: both variables then hold the same member, which must end as owner.
    if (former) former.role = 'TEAM_ROLE_ADMIN'
    next.role = 'TEAM_ROLE_OWNER'
  }),

  get('/teams/{team_id}/members', (call) => {
    const team = teamOf(call)
    return { members: [...team.members.keys()].map((userId) => memberRecord(call.state, team, userId)) }
  }),

  patch('/teams/{team_id}/members/{user_id}', (call) => {
    const team = teamOf(call)
    const { role } = call.body<{ role: TeamRole }>('role')
    if (!managesTeam(team, call.user)) throw new Failure(403, 'INSUFFICIENT_TEAM_PERMISSIONS')
    // Ownership can't be handed out here, because that would leave the present owner in place. It
    // moves through the owner route, which changes both roles.
    if (!TEAM_ROLES.includes(role) || role === 'TEAM_ROLE_OWNER') {
      throw new Failure(400, 'INVALID_ARGUMENT', { field: 'role' })
    }
    otherMember(team, call.params.user_id).role = role
    return { member: memberRecord(call.state, team, call.params.user_id) }
  }),

  /** Removes a member. Members who name themselves leave the team. */
  del('/teams/{team_id}/members/{user_id}', (call) => {
    const team = teamOf(call)
    const { user_id } = call.params
    // Leaving needs no special role; removing somebody else does.
    if (user_id !== call.user.id && !managesTeam(team, call.user)) {
      throw new Failure(403, 'INSUFFICIENT_TEAM_PERMISSIONS')
    }
    // Looks for an owner other than the member being removed, which decides whether an owner may
    // leave.
    const hasAnotherOwner = [...team.members].some(
      ([id, { role }]) => id !== user_id && role === 'TEAM_ROLE_OWNER',
    )
    // Removing somebody else goes through otherMember, which refuses unknown members and owners.
    // Leaving skips that check while another owner remains, so one of two owners can go but the
    // last one gets 409.
    if (user_id !== call.user.id || !hasAnotherOwner) otherMember(team, user_id)
    team.members.delete(user_id)
  }),

  get('/subscription/entitlements/tavro', ({ team }) => ({ effective_claims: { claims: team.claims } })),
)

type TeamArgs = { team?: string; role?: { user: string; role: TeamRole } } & Partial<Omit<Team, 'members'>>

export const commands = {
  /** Changes a team (Northwind unless `team` names a slug): `runtime`, `claims`, `freePlan`, `role: {user, role}`. */
  team: ({ team: slug = 'northwind', role, ...changes }: TeamArgs, state: State) => {
    const team = [...teams(state).values()].find((item) => item.slug === slug)
    const user = role && findUser(state, role.user)
    // Team and user are both checked before anything is written, so a wrong name changes nothing.
    if (!team || (role && !user)) throw new Failure(404, 'TEAM_NOT_FOUND')
    const joinedAt = new Date().toISOString()
    // Later spreads win: an existing member keeps the old joining date, a new one gets the present
    // time, and the role is replaced in both cases.
    if (role && user) team.members.set(user.id, { joinedAt, ...team.members.get(user.id), role: role.role })
    Object.assign(team, changes)
    return teamRecord(team)
  },
}
