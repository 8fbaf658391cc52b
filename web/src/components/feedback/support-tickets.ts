import { useQuery } from '@pinia/colada'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { currentTeamId } from '@/lib/api-client'
import { forTeam, platformJson } from '@/lib/platform-api'
import type { SupportTicket } from './support-types'

const ticketsKey = (teamId: string) => ['support', teamId, 'tickets']

/** The current team's latest tickets. `refresh` reads them even while the query is not enabled. */
export const useSupportTickets = (enabled: MaybeRefOrGetter<boolean>) =>
  useQuery(() => {
    const teamId = currentTeamId.value
    return {
      key: ticketsKey(teamId),
      enabled: toValue(enabled) && !!teamId,
      async query() {
        const answer = await platformJson<{ tickets?: SupportTicket[] }>(
          '/support/tickets?limit=50',
          forTeam(teamId),
        )
        return answer.tickets ?? []
      },
    }
  })
