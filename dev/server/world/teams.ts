import { Failure } from '../core/failure'
import type { Plane } from '../core/route'
import { slice, type State } from '../core/state'
import { people, type User } from './accounts'
import { FREE_PLAN, type Plan, planByCode } from './billing/catalog'

export const TEAM_ROLES = ['TEAM_ROLE_OWNER', 'TEAM_ROLE_ADMIN', 'TEAM_ROLE_MEMBER'] as const
export type TeamRole = (typeof TEAM_ROLES)[number]

export interface Team {
  id: string
  name: string
  slug: string
  avatarUrl: string
  description: string
  createdAt: string
  /** The status that GET /teams/{id}/runtime reports; MISSING answers 404. */
  runtime: 'READY' | 'PENDING' | 'PROVISIONING' | 'FAILED' | 'MISSING'
  /** When a team that is being provisioned turns ready by itself; without it, never. */
  readyAt?: number
  /** Whether the team is on the free plan. A user may own only one such team. */
  freePlan: boolean
  /** The limits and features that the plan grants. */
  claims: Plan['claims']
  /** Keyed by user id, in the order in which they joined. */
  members: Map<string, { role: TeamRole; joinedAt: string }>
}

export const NORTHWIND = '7d1f0a34-2b77-4b0e-8a55-6f2f1d9c2001'
const FJORD = '7d1f0a34-2b77-4b0e-8a55-6f2f1d9c2002'

export const daysAgo = (days: number) => new Date(Date.now() - days * 24 * 3600_000).toISOString()

/** A new team on the free plan. */
export function newTeam(id: string, name: string, slug: string, ownerId: string): Team {
  return {
    id,
    name,
    slug,
    avatarUrl: '',
    description: '',
    createdAt: daysAgo(0),
    runtime: 'PROVISIONING',
    freePlan: true,
    claims: { ...FREE_PLAN.claims },
    members: new Map([[ownerId, { role: 'TEAM_ROLE_OWNER', joinedAt: daysAgo(0) }]]),
  }
}

export const teams = slice<Map<string, Team>>('teams', () => {
  const northwind: Team = {
    ...newTeam(NORTHWIND, 'Northwind', 'northwind', people.elena),
    description: 'Freight software for small harbours',
    createdAt: daysAgo(412),
    runtime: 'READY',
    freePlan: false,
    claims: { ...planByCode('go').claims },
    members: new Map([
      [people.elena, { role: 'TEAM_ROLE_OWNER', joinedAt: daysAgo(412) }],
      [people.amara, { role: 'TEAM_ROLE_ADMIN', joinedAt: daysAgo(290) }],
      [people.tomas, { role: 'TEAM_ROLE_MEMBER', joinedAt: daysAgo(133) }],
    ]),
  }
  // Stays in provisioning, so that its pages can be looked at.
  const fjord = newTeam(FJORD, 'Fjord Lab', 'fjord-lab', people.priya)
  fjord.members.set(people.idris, { role: 'TEAM_ROLE_MEMBER', joinedAt: daysAgo(0) })
  const ofMarta = (number: number, name: string, plan: string): Team => ({
    ...newTeam(
      `7d1f0a34-2b77-4b0e-8a55-6f2f1d9c202${number}`,
      name,
      name.toLowerCase().replace(' ', '-'),
      people.marta,
    ),
    runtime: 'READY',
    freePlan: plan === 'free',
    claims: { ...planByCode(plan).claims },
  })
  const billed = [
    ofMarta(1, 'Tern Studio', 'free'),
    ofMarta(2, 'Kita Port', 'go'),
    ofMarta(3, 'Dhow Lines', 'pro'),
  ]
  return new Map([northwind, fjord, ...billed].map((team) => [team.id, team]))
})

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

export function runtimeStatus(team: Team) {
  if (team.runtime === 'PROVISIONING' && team.readyAt && team.readyAt <= Date.now()) team.runtime = 'READY'
  return team.runtime
}

export function roleIn(team: Team, user: User): TeamRole {
  return team.members.get(user.id)?.role ?? 'TEAM_ROLE_MEMBER'
}

/** Owners and admins manage members, invitations and billing. */
export function managesTeam(team: Team, user: User): boolean {
  return roleIn(team, user) !== 'TEAM_ROLE_MEMBER'
}

/** Adds a user to the team, as long as the plan has a seat left. */
export function joinTeam(team: Team, user: User) {
  if (team.members.has(user.id)) throw new Failure(409, 'MEMBER_ALREADY_EXISTS')
  if (team.members.size >= team.claims['team.max_seats']) throw new Failure(409, 'TEAM_SEAT_LIMIT_REACHED')
  team.members.set(user.id, { role: 'TEAM_ROLE_MEMBER', joinedAt: new Date().toISOString() })
}

export const teamRecord = (team: Team) => ({
  team_id: team.id,
  name: team.name,
  slug: team.slug,
  avatar_url: team.avatarUrl,
  description: team.description,
  created_at: team.createdAt,
})
