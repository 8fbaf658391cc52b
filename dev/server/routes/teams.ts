import { Failure } from '../core/failure'
import { controlPlane, get } from '../core/route'
import type { User } from '../world/accounts'
import { memberTeam, roleIn, type Team, teams } from '../world/teams'

const teamRecord = (team: Team) => ({
  team_id: team.id,
  name: team.name,
  slug: team.slug,
  avatar_url: team.avatarUrl,
  description: team.description,
  created_at: team.createdAt,
})

const membership = (team: Team, user: User) => ({ team: teamRecord(team), role: roleIn(team, user) })

export default controlPlane(
  get('/teams', ({ state, user }) => ({
    teams: [...teams(state).values()]
      .filter(({ members }) => members.has(user.id))
      .map((team) => membership(team, user)),
  })),
  get('/teams/{team_id}/runtime', ({ state, user, params, requestId }) => {
    const team = memberTeam(state, user, params.team_id, 'control')
    if (team.runtime === 'MISSING') throw new Failure(404, 'TEAM_NOT_FOUND')
    return { team_id: team.id, status: team.runtime, request_id: requestId }
  }),
)
