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

type Seed = (cache: QueryCache, teamId: string, ticket: SupportTicket, message?: SupportMessage) => void

export const upsertTicket = (list: readonly SupportTicket[] | undefined, ticket: SupportTicket) => [
  ticket,
  ...(list ?? []).filter(({ ticket_id }) => ticket_id !== ticket.ticket_id),
]

type Write<Input> = (input: Input, teamId: string) => Promise<SupportWriteAnswer>

function useSupportWrite<Input>(write: Write<Input>, seed: Seed) {
  const cache = useQueryCache()
  const running = ref(0)

  async function mutateAsync(input: Input) {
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

/** The server answers a repeated request id as it did the first time. */
const repeated =
  <Input>(write: Write<Input>): Write<Input> =>
  (input, teamId) =>
    doneOrFound(write(input, teamId), () => write(input, teamId))

export const useCreateSupportTicket = () => useSupportWrite(repeated(createSupportTicket), seedMessage)

export const useAppendSupportMessage = () => useSupportWrite(repeated(appendSupportMessage), seedMessage)

export function useChangeSupportTicketStatus() {
  const cache = useQueryCache()
  const write: Write<{ ticketId: string; action: SupportStatusAction }> = ({ ticketId, action }, teamId) => {
    const former = cachedTickets(cache, teamId)?.find((each) => each.ticket_id === ticketId)?.status
    return doneOrFound(changeSupportTicketStatus(ticketId, action, teamId), async () => {
      const ticket = await fetchSupportTicket(teamId, ticketId)
      return former && ticket.status !== former ? { ticket } : undefined
    })
  }
  return useSupportWrite(write, replaceListedTicket)
}
