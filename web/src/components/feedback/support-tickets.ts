/** The support desk's cached reads, apart for each team. */
import { type QueryCache, useQueryCache } from '@pinia/colada'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { currentTeamId } from '@/lib/api-client'
import { useQuery } from '@/lib/query'
import { fetchSupportTicket, fetchSupportTickets, fetchSupportTimeline } from './support-api'
import type { SupportTicket } from './support-types'

/**
 * The first part of every key below. The writes pass it to `refreshQueries` to name lists, tickets
 * and timelines together.
 */
export const SUPPORT_KEY = ['support']
export const ticketsKey = (teamId: string) => [...SUPPORT_KEY, teamId, 'tickets']
export const ticketKey = (teamId: string, ticketId: string) => [...SUPPORT_KEY, teamId, 'ticket', ticketId]
export const timelineKey = (teamId: string, ticketId: string) => [
  ...SUPPORT_KEY,
  teamId,
  'timeline',
  ticketId,
]

export const cachedTickets = (cache: QueryCache, teamId: string) =>
  cache.getQueryData<SupportTicket[]>(ticketsKey(teamId))

/**
 * Swaps the ticket in place, so the order of the list stays. A ticket that isn't listed is not
 * added: with A and B cached, an update of C changes neither.
 */
export function replaceListedTicket(cache: QueryCache, teamId: string, ticket: SupportTicket) {
  const list = cachedTickets(cache, teamId)?.map((each) =>
    each.ticket_id === ticket.ticket_id ? ticket : each,
  )
  // With no list cached, nothing is stored, so that opening a single ticket doesn't create a list.
  if (list) cache.setQueryData(ticketsKey(teamId), list)
}

/** The current team's latest tickets. `refresh` reads them even while the query is not enabled. */
export const useSupportTickets = (enabled: MaybeRefOrGetter<boolean>) =>
  useQuery(() => {
    // Read once for both the key and the request. If the team changes while the request runs, the
    // answer still belongs to the entry of the team it was asked for.
    const teamId = currentTeamId.value
    return {
      key: ticketsKey(teamId),
      enabled: toValue(enabled) && !!teamId,
      query: () => fetchSupportTickets(teamId),
    }
  })

export function useSupportTicket(ticketId: MaybeRefOrGetter<string>) {
  const cache = useQueryCache()
  return useQuery(() => {
    const teamId = currentTeamId.value
    const id = toValue(ticketId)
    return {
      key: ticketKey(teamId, id),
      enabled: !!id && !!teamId,
      // Shows the list's copy of the ticket while the full read is under way. A ticket that isn't
      // in the cached list has no placeholder.
      placeholderData: () => cachedTickets(cache, teamId)?.find(({ ticket_id }) => ticket_id === id),
      async query({ signal }) {
        // The signal isn't passed on, so the request runs to its end even when aborted. That is
        // why the signal is checked after the wait, before the list is touched.
        const ticket = await fetchSupportTicket(teamId, id)
        // An aborted read has been overtaken by a write.
        if (!signal.aborted) replaceListedTicket(cache, teamId, ticket)
        return ticket
      },
    }
  })
}

export const useSupportTimeline = (ticketId: MaybeRefOrGetter<string>) =>
  useQuery(() => {
    const teamId = currentTeamId.value
    const id = toValue(ticketId)
    return {
      key: timelineKey(teamId, id),
      enabled: !!id && !!teamId,
      // Runs only with a team and a ticket id, as an empty id would leave a gap in the path:
      // `/support/tickets//timeline`.
      query: () => fetchSupportTimeline(teamId, id),
    }
  })
