/*
 * Serves the caller's own profile on two planes under the same path. The control plane reads and
 * changes the account itself. The data plane keeps a separate record for each pair of team and
 * user, and adds the account's names and picture when it answers. Handlers change the stored
 * objects in place, so later reads see the result, and a command edits an account directly.
 */
import { Failure } from '../core/failure'
import { controlPlane, dataPlane, get, patch, put, undescribed } from '../core/route'
import { slice, type State } from '../core/state'
import { findUser, type User, users } from '../world/accounts'
import { NORTHWIND, type Team, teams } from '../world/teams'

const platformUser = (user: User) => ({
  user: {
    id: user.id,
    username: user.username,
    email: user.email,
    status: user.status,
    platform_role: 'USER',
  },
  user_profile: {
    display_name: user.displayName,
    avatar_url: user.avatarUrl,
    timezone: user.timezone,
    locale: user.locale,
  },
  team_creation_allowed: user.teamCreationAllowed,
})

interface ProfileChange {
  display_name?: string
  avatar_url?: string
  timezone?: string
  locale?: string
}

/** What the data plane stores about a user, separately for each team. */
interface TeamUser {
  timezone: string
  title_model_id: string
  metadata: Record<string, unknown>
}

/**
 * Both the seeding and teamUser must build keys here, or the seeded records would not be found.
 */
const keyOf = (teamId: string, userId: string) => `${teamId} ${userId}`

/** The seeded members of Northwind have completed the first steps; new members see them. */
const teamUsers = slice<Map<string, TeamUser>>(
  'team-users',
  (state) =>
    new Map(
      [...(teams(state).get(NORTHWIND)?.members.keys() ?? [])].map((userId) => [
        keyOf(NORTHWIND, userId),
        {
          timezone: users(state).get(userId)?.timezone ?? 'UTC',
          title_model_id: '',
          metadata: { onboarding_completed: true },
        },
      ]),
    ),
)

/**
 * Finds the record or makes one on first use, even for a plain read. The timezone is copied from
 * the account at that moment; later changes to either don't reach the other.
 */
function teamUser(state: State, team: Team, user: User): TeamUser {
  const key = keyOf(team.id, user.id)
  const record = teamUsers(state).get(key) ?? { timezone: user.timezone, title_model_id: '', metadata: {} }
  // Storing it is what makes a new record last: callers change the returned object and rely on the
  // map holding the same one.
  teamUsers(state).set(key, record)
  return record
}

const teamUserRecord = (record: TeamUser, user: User) => ({
  id: user.id,
  username: user.username,
  display_name: user.displayName,
  avatar_url: user.avatarUrl,
  ...record,
})

/**
 * Intl.DateTimeFormat throws a RangeError for a timezone it doesn't know, and the catch turns that
 * into false.
 */
const isTimezone = (name: string) => {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: name }))
  } catch {
    return false
  }
}

export default [
  controlPlane(
    undescribed.get('/users/me', ({ user }) => platformUser(user)),
    patch('/users/me', (call) => {
      const { display_name, avatar_url, timezone, locale } = call.body<ProfileChange>()
      // Checked before the first assignment, so a refused request leaves the account as it was.
      if (timezone && !isTimezone(timezone)) throw new Failure(400, 'INVALID_ARGUMENT', { field: 'timezone' })
      const { user } = call
      // Absent or null keeps the present value. An empty string is neither, so it can clear a name
      // or picture.
      user.displayName = display_name ?? user.displayName
      user.avatarUrl = avatar_url ?? user.avatarUrl
      user.timezone = timezone ?? user.timezone
      user.locale = locale ?? user.locale
      return platformUser(user)
    }),
  ),
  dataPlane(
    get('/users/me', ({ state, team, user }) => teamUserRecord(teamUser(state, team, user), user)),
    put('/users/me', (call) => {
      const { timezone, title_model_id, metadata } = call.body()
      if (timezone && !isTimezone(timezone)) throw new Failure(400, 'profile.request_invalid')
      const record = teamUser(call.state, call.team, call.user)
      // Only this team's record changes; the account's timezone and the user's records in other
      // teams stay as they are.
      record.timezone = timezone ?? record.timezone
      record.title_model_id = title_model_id ?? record.title_model_id
      // The client sends one member at a time.
      record.metadata = { ...record.metadata, ...metadata }
      return teamUserRecord(record, call.user)
    }),
  ),
]

export const commands = {
  /** Changes an account, for example `{"user": "nora", "teamCreationAllowed": true}`. */
  account: ({ user, ...changes }: { user: string } & Partial<User>, state: State) => {
    const found = findUser(state, user)
    if (!found) throw new Failure(404, 'USER_NOT_FOUND')
    // Changes the stored account itself, and members not named keep their values.
    return Object.assign(found, changes)
  },
}
