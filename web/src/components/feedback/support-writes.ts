/** The support desk's writes. Their answers show at once; the reads that follow bring the server's order. */
import { type QueryCache, useQueryCache } from '@pinia/colada'
import { computed, ref } from 'vue'
import { currentTeamId } from '@/lib/api-client'
import { refreshQueries } from '@/lib/refresh-queries'
import { appendSupportMessage, changeSupportTicketStatus, createSupportTicket } from './support-api'
import {
  cachedTickets,
  replaceListedTicket,
  SUPPORT_KEY,
  ticketKey,
  ticketsKey,
  timelineKey,
} from './support-tickets'
import type {
  SupportMessage,
  SupportStatusAction,
  SupportTicket,
  SupportTimelineEntry,
  SupportWriteAnswer,
} from './support-types'

/**
 * Brings an answer into the cached lists. It runs only for an answer that holds a ticket, after
 * that ticket's own entry has been set.
 */
type Seed = (cache: QueryCache, teamId: string, ticket: SupportTicket, message?: SupportMessage) => void

/**
 * Puts the ticket first and drops its older copy: A, B, C with a new C becomes C, A, B. It builds
 * a new array and leaves the given one alone.
 */
export const upsertTicket = (list: readonly SupportTicket[] | undefined, ticket: SupportTicket) => [
  ticket,
  ...(list ?? []).filter(({ ticket_id }) => ticket_id !== ticket.ticket_id),
]

function useSupportWrite<Input>(
  write: (input: Input, teamId: string) => Promise<SupportWriteAnswer>,
  seed: Seed,
) {
  const cache = useQueryCache()
  // A count rather than a flag, since writes may overlap: with two running, the first to end
  // leaves 1, and `isLoading` stays true until the second ends.
  const running = ref(0)

  async function mutateAsync(input: Input) {
    // Taken before the wait, so that the answer is cached under the team it was sent for, even if
    // the user has switched since.
    const teamId = currentTeamId.value
    running.value += 1
    try {
      const answer = await write(input, teamId)
      if (answer.ticket) {
        cache.setQueryData(ticketKey(teamId, answer.ticket.ticket_id), answer.ticket)
        seed(cache, teamId, answer.ticket, answer.message)
      }
      return answer
    } finally {
      running.value -= 1
      // Runs after a failure too, because the server may have stored a write whose answer got
      // lost. It isn't awaited, so the caller has its answer without waiting for the reads, and an
      // error still reaches the caller.
      void refreshQueries(cache, SUPPORT_KEY)
    }
  }

  return { mutateAsync, isLoading: computed(() => running.value > 0) }
}

/**
 * Moves the ticket to the top of the list and adds the message to the end of its timeline. A
 * missing list or timeline counts as empty, so it may hold just this one entry until the refresh.
 */
const seedMessage: Seed = (cache, teamId, ticket, message) => {
  cache.setQueryData(ticketsKey(teamId), upsertTicket(cachedTickets(cache, teamId), ticket))
  const key = timelineKey(teamId, ticket.ticket_id)
  const timeline = cache.getQueryData<SupportTimelineEntry[]>(key) ?? []
  // A poll may have brought the message before its own answer did.
  if (message && !timeline.some((entry) => entry.message?.message_id === message.message_id)) {
    cache.setQueryData(key, [...timeline, { message }])
  }
}

/** The server knows a new ticket or message by its request id, so that a second try doubles nothing. */
export const useCreateSupportTicket = () => useSupportWrite(createSupportTicket, seedMessage)

export const useAppendSupportMessage = () => useSupportWrite(appendSupportMessage, seedMessage)

/**
 * A status change keeps the ticket's place in the list, unlike a new message, and adds nothing to
 * the timeline by itself.
 */
export const useChangeSupportTicketStatus = () =>
  useSupportWrite(
    ({ ticketId, action }: { ticketId: string; action: SupportStatusAction }, teamId) =>
      changeSupportTicketStatus(ticketId, action, teamId),
    replaceListedTicket,
  )
