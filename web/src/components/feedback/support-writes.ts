/** The support desk's writes. Their answers show at once; the reads that follow bring the server's order. */
import { type QueryCache, useQueryCache } from '@pinia/colada'
import { computed, ref } from 'vue'
import { currentTeamId } from '@/lib/api-client'
import { refreshQueries } from '@/lib/refresh-queries'
import { doneOrFound } from '@/lib/api-error'
import {
  appendSupportMessage,
  changeSupportTicketStatus,
  createSupportTicket,
  fetchSupportTicket,
  fetchSupportTickets,
  fetchSupportTimeline,
  type NewSupportMessage,
  type NewSupportTicket,
} from './support-api'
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

type Finder = () => Promise<SupportWriteAnswer | undefined>
type Seed = (cache: QueryCache, teamId: string, ticket: SupportTicket, message?: SupportMessage) => void

export const upsertTicket = (list: readonly SupportTicket[] | undefined, ticket: SupportTicket) => [
  ticket,
  ...(list ?? []).filter(({ ticket_id }) => ticket_id !== ticket.ticket_id),
]

function useSupportWrite<Input>(
  write: (input: Input, teamId: string) => Promise<SupportWriteAnswer>,
  seed: Seed,
  /** Notes, before the write, what exists. The finder then looks for what is new, if only the answer was lost. */
  finderFor: (cache: QueryCache, input: Input, teamId: string) => Finder,
) {
  const cache = useQueryCache()
  const running = ref(0)

  async function mutateAsync(input: Input) {
    const teamId = currentTeamId.value
    running.value += 1
    try {
      const find = finderFor(cache, input, teamId)
      const answer = await doneOrFound(write(input, teamId), find)
      if (answer.ticket) {
        cache.setQueryData(ticketKey(teamId, answer.ticket.ticket_id), answer.ticket)
        seed(cache, teamId, answer.ticket, answer.message)
      }
      return answer
    } finally {
      running.value -= 1
      void refreshQueries(cache, SUPPORT_KEY)
    }
  }

  return { mutateAsync, isLoading: computed(() => running.value > 0) }
}

const seedMessage: Seed = (cache, teamId, ticket, message) => {
  cache.setQueryData(ticketsKey(teamId), upsertTicket(cachedTickets(cache, teamId), ticket))
  const key = timelineKey(teamId, ticket.ticket_id)
  const timeline = cache.getQueryData<SupportTimelineEntry[]>(key) ?? []
  // A poll may have brought the message before its own answer did.
  if (message && !timeline.some((entry) => entry.message?.message_id === message.message_id)) {
    cache.setQueryData(key, [...timeline, { message }])
  }
}

function newTicketFinder(cache: QueryCache, { subject }: NewSupportTicket, teamId: string): Finder {
  const former = cachedTickets(cache, teamId)?.map(({ ticket_id }) => ticket_id)
  return async () => {
    const ticket = (await fetchSupportTickets(teamId)).find(
      (each) => former?.includes(each.ticket_id) === false && each.subject === subject,
    )
    return ticket && { ticket }
  }
}

function newMessageFinder(
  cache: QueryCache,
  { ticketId, body, files }: NewSupportMessage,
  teamId: string,
): Finder {
  const former = cache.getQueryData<SupportTimelineEntry[]>(timelineKey(teamId, ticketId))
  const known = former?.map(({ message }) => message?.message_id)
  return async () => {
    const message = (await fetchSupportTimeline(teamId, ticketId))
      .map((entry) => entry.message)
      .find(
        (each) =>
          each &&
          known?.includes(each.message_id) === false &&
          (each.body ?? '') === body &&
          (each.attachments?.length ?? 0) === files.length,
      )
    return message && { message }
  }
}

export const useCreateSupportTicket = () => useSupportWrite(createSupportTicket, seedMessage, newTicketFinder)

export const useAppendSupportMessage = () =>
  useSupportWrite(appendSupportMessage, seedMessage, newMessageFinder)

interface StatusChange {
  ticketId: string
  action: SupportStatusAction
}

function changedTicketFinder(cache: QueryCache, { ticketId }: StatusChange, teamId: string): Finder {
  const former = cachedTickets(cache, teamId)?.find((each) => each.ticket_id === ticketId)
  return async () => {
    const ticket = await fetchSupportTicket(teamId, ticketId)
    return former && ticket.status !== former.status ? { ticket } : undefined
  }
}

export const useChangeSupportTicketStatus = () =>
  useSupportWrite(
    ({ ticketId, action }: StatusChange, teamId) => changeSupportTicketStatus(ticketId, action, teamId),
    replaceListedTicket,
    changedTicketFinder,
  )
