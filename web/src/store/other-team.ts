import { onMounted, shallowRef } from 'vue'
import { fetchTeamRuntime } from '@/lib/team-api'
import { type TeamSummary, useTeamStore } from './team'

/**
 * A team to go on in while the current one can't be used. Undefined until the teams have told how they are, and null when
 * there is none.
 */
export function useOtherTeam() {
  const store = useTeamStore()
  const otherTeam = shallowRef<TeamSummary | null>()

  async function isReady({ team_id }: TeamSummary) {
    // Without an answer, the team is not known to work.
    const runtime = await fetchTeamRuntime(team_id).catch(() => undefined)
    return runtime?.status?.toUpperCase() === 'READY'
  }

  onMounted(async () => {
    for (const team of store.teams) {
      if (team.team_id === store.currentTeamId || !(await isReady(team))) continue
      otherTeam.value = team
      return
    }
    otherTeam.value = null
  })
  return otherTeam
}
