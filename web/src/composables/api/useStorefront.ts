/*
 * Reads the storefront of plans for the current team, and finds the current plan's card in the
 * answer.
 */
import { type MaybeRefOrGetter, toValue } from 'vue'
import { i18n } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import { forTeam, platformJson } from '@/lib/platform-api'
import { useQuery } from '@/lib/query'
import type { Storefront, StorefrontSurface } from './billing/billing-types'
import { TAVRO_NAMESPACE } from './useBilling'

/** The plans on offer, in the interface's language. Which card is the current one depends on the team. */
export const useStorefront = (
  surface: MaybeRefOrGetter<StorefrontSurface>,
  enabled: MaybeRefOrGetter<boolean> = true,
) =>
  useQuery(() => {
    // Team and language are read inside the getter, so a change of either gives a new key and a
    // new read. The request uses these same captured values, which keeps an answer under the team
    // and language it was asked for.
    const teamId = currentTeamId.value
    const locale = i18n.global.locale.value
    const query = new URLSearchParams({ namespace: TAVRO_NAMESPACE, surface: toValue(surface), locale })
    return {
      key: ['storefront', teamId, toValue(surface), locale],
      enabled: toValue(enabled),
      query: () => platformJson<Storefront>(`/subscription/storefront?${query}`, forTeam(teamId)),
    }
  })

/**
 * Undefined while the storefront is not loaded, when it has no cards, or when none is marked as
 * current.
 */
export const currentStorefrontCard = (storefront: Storefront | null | undefined) =>
  storefront?.cards?.find(({ state }) => state === 'STOREFRONT_CARD_STATE_CURRENT')
