/** The cached reads of the current team's billing. Their keys begin with "billing" and the team. */
import { useQuery } from '@pinia/colada'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { currentTeamId } from '@/lib/api-client'
import { forTeam, platformJsonOrNull } from '@/lib/platform-api'
import type { LlmBillingUsage, Subscription } from './billing-types'

export const TAVRO_NAMESPACE = 'tavro'

export const useSubscriptions = (
  namespace: MaybeRefOrGetter<string> = TAVRO_NAMESPACE,
  enabled: MaybeRefOrGetter<boolean> = true,
  { includeHistory = false }: { includeHistory?: MaybeRefOrGetter<boolean> } = {},
) =>
  useQuery(() => {
    const teamId = currentTeamId.value
    const withHistory = toValue(includeHistory)
    const path = `/subscription/subscriptions?namespace=${encodeURIComponent(toValue(namespace))}&include_history=${withHistory}`
    return {
      key: ['billing', teamId, 'subscriptions', toValue(namespace), withHistory],
      enabled: toValue(enabled),
      async query() {
        const answer = await platformJsonOrNull<{ subscriptions?: Subscription[] }>(path, forTeam(teamId))
        return answer?.subscriptions ?? []
      },
    }
  })

/** Null for a team that has used no model yet. */
export const useBillingUsage = (enabled: MaybeRefOrGetter<boolean> = true) =>
  useQuery(() => {
    const teamId = currentTeamId.value
    return {
      key: ['billing', teamId, 'llm-usage'],
      enabled: toValue(enabled),
      query: () => platformJsonOrNull<LlmBillingUsage>('/llm/billing-usage', forTeam(teamId)),
    }
  })
