/** Shared by all calls that change a team's billing. */
import { type QueryCache, useMutation, useQueryCache } from '@pinia/colada'
import { getCurrentTeamId } from '@/lib/api-client'
import { clientPlatformError, jsonBodyForTeam, platformJson } from '@/lib/platform-api'
import { invalidateTeamBillingCache } from './billing-cache'
import type { PaymentChoice } from './payment-types'

type Effect = (queryCache: QueryCache, teamId: string) => void

/** Throws the error that the path's service would answer without a team, before anything is sent. */
export function requireTeam(path: string, teamId: string) {
  if (teamId) return
  throw clientPlatformError(
    401,
    path.startsWith('/finance/') ? 'FINANCE_UNAUTHENTICATED' : 'SUBSCRIPTION_UNAUTHENTICATED',
  )
}

export async function scopedBillingPost<Answer>(path: string, body: object, teamId = getCurrentTeamId()) {
  requireTeam(path, teamId)
  return platformJson<Answer>(path, jsonBodyForTeam('POST', body, teamId))
}

export const paymentChoiceFields = (choice: PaymentChoice) => ({
  payment_instrument_id: choice.paymentInstrumentId?.trim() || undefined,
  provider_code: choice.providerCode?.trim() || undefined,
  idempotency_key: choice.idempotencyKey || undefined,
})

/**
 * Turns a call into a mutation whose input names the team. The cached reads are refreshed after an answer that passes
 * `after`; without that test, after every outcome.
 */
export function useBillingMutation<Input, Answer>(
  call: (input: Input, teamId: string) => Promise<Answer>,
  {
    after,
    effect = invalidateTeamBillingCache,
  }: { after?: (answer: Answer) => boolean; effect?: Effect } = {},
) {
  const queryCache = useQueryCache()
  return useMutation({
    async mutation(input: Input & { teamId?: string }) {
      const teamId = input.teamId ?? getCurrentTeamId()
      try {
        const answer = await call(input, teamId)
        if (after?.(answer)) effect(queryCache, teamId)
        return answer
      } finally {
        if (!after) effect(queryCache, teamId)
      }
    },
  })
}
