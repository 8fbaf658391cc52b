import { Failure } from '../core/failure'
import type { Plane } from '../core/route'
import { slice, type State } from '../core/state'
import { people, type User } from './accounts'

export type TeamRole = 'TEAM_ROLE_OWNER' | 'TEAM_ROLE_ADMIN' | 'TEAM_ROLE_MEMBER'
export type RuntimeStatus = 'READY' | 'PENDING' | 'PROVISIONING' | 'FAILED' | 'MISSING'

export interface Team {
  id: string
  name: string
  slug: string
  avatarUrl: string
  description: string
  createdAt: string
  /** What GET /teams/{id}/runtime reports; MISSING answers 404. */
  runtime: RuntimeStatus
  seatLimit: number
  members: Map<string, { role: TeamRole; joinedAt: string }>
}

export const NORTHWIND = '7d1f0a34-2b77-4b0e-8a55-6f2f1d9c2001'
export const FJORD = '7d1f0a34-2b77-4b0e-8a55-6f2f1d9c2002'

export const daysAgo = (days: number) => new Date(Date.now() - days * 24 * 3600_000).toISOString()

const member = (userId: string, role: TeamRole, days: number) =>
  [userId, { role, joinedAt: daysAgo(days) }] as const

export const teams = slice<Map<string, Team>>(
  () =>
    new Map(
      [
        {
          id: NORTHWIND,
          name: 'Northwind',
          slug: 'northwind',
          avatarUrl: '',
          description: 'Freight software for small harbours',
          createdAt: daysAgo(412),
          runtime: 'READY' as const,
          seatLimit: 10,
          members: new Map([
            member(people.elena, 'TEAM_ROLE_OWNER', 412),
            member(people.amara, 'TEAM_ROLE_ADMIN', 290),
            member(people.tomas, 'TEAM_ROLE_MEMBER', 133),
          ]),
        },
        {
          id: FJORD,
          name: 'Fjord Lab',
          slug: 'fjord-lab',
          avatarUrl: '',
          description: '',
          createdAt: daysAgo(0),
          runtime: 'PROVISIONING' as const,
          seatLimit: 3,
          members: new Map([
            member(people.priya, 'TEAM_ROLE_OWNER', 0),
            member(people.idris, 'TEAM_ROLE_MEMBER', 0),
          ]),
        },
      ].map((team) => [team.id, team]),
    ),
)

/** The named team when the user is one of its members; every other answer is a refusal. */
export function memberTeam(state: State, user: User, teamId: string, plane: Plane): Team {
  if (!teamId) {
    throw plane === 'control'
      ? new Failure(400, 'INVALID_ARGUMENT', { field: 'team_id' })
      : new Failure(400, 'request.field_required', { field: 'team_id' })
  }
  const team = teams(state).get(teamId)
  if (!team?.members.has(user.id)) {
    throw new Failure(403, plane === 'control' ? 'NOT_TEAM_MEMBER' : 'TEAM_ACCESS_DENIED')
  }
  return team
}

export function roleIn(team: Team, user: User): TeamRole {
  return team.members.get(user.id)?.role ?? 'TEAM_ROLE_MEMBER'
}

export function managesTeam(team: Team, user: User): boolean {
  return roleIn(team, user) !== 'TEAM_ROLE_MEMBER'
}
