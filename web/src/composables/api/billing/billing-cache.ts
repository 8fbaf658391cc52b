/** Keeps the cached billing reads of a team in step with its payments. */
import type { QueryCache, UseQueryEntry } from '@pinia/colada'
import { getCurrentTeamId } from '@/lib/api-client'
import { refreshQueries } from '@/lib/refresh-queries'

const POST_SETTLEMENT_REFRESH_DELAYS_MS = [800, 2000, 4500]
const AREAS = ['billing', 'storefront', 'computer-classes', 'computer-usage']

const followUps = new Map<string, ReturnType<typeof setTimeout>[]>()

export function invalidateTeamBillingCache(queryCache: QueryCache, teamId: string) {
  if (teamId) void refreshQueries(queryCache, ...AREAS.map((area) => [area, teamId]))
}

/** Reloads the billing data now and three times more: the server writes the ledger some seconds after a payment. */
export function schedulePostSettlementBillingRefresh(queryCache: QueryCache, teamId: string) {
  if (!teamId) return
  for (const timer of followUps.get(teamId) ?? []) clearTimeout(timer)
  invalidateTeamBillingCache(queryCache, teamId)
  const readAgain = () => void refreshQueries(queryCache, ['billing', teamId])
  followUps.set(
    teamId,
    POST_SETTLEMENT_REFRESH_DELAYS_MS.map((delay) => setTimeout(readAgain, delay)),
  )
}

/**
 * Keeps the last answer of a query on screen while the next one loads, but never that of another team. The cache hands
 * over what was shown, since another reader may have fetched it.
 */
export function createTeamPlaceholder<Answer>() {
  let last: { teamId: string; answer: Answer } | undefined
  function remember(teamId: string, answer: Answer): Answer {
    if (teamId) last = { teamId, answer }
    return answer
  }
  return {
    remember,
    placeholderData(shown?: Answer, entry?: Pick<UseQueryEntry, 'key'>) {
      if (shown !== undefined && entry) remember(String(entry.key[1]), shown)
      return last?.teamId === getCurrentTeamId() ? last.answer : undefined
    },
  }
}
