import type { Storefront, StorefrontCard } from '@/composables/api/billing/billing-types'
import { currentStorefrontCard } from '@/composables/api/useStorefront'

/** The codes of the plan that follows each plan, the preferred one first. */
const UPGRADES = new Map([
  ['free', ['go-monthly', 'go']],
  ['go', ['pro-monthly', 'pro']],
  ['go-monthly', ['pro-monthly', 'pro']],
])

const isOnOffer = (card: StorefrontCard | undefined) =>
  !!card?.name && card.state === 'STOREFRONT_CARD_STATE_AVAILABLE' && card.eligibility?.eligible !== false

/** The plan that an upgrade leads to from the team's current one. */
export function menuUpgradeTarget(storefront: Storefront | null | undefined): StorefrontCard | undefined {
  const cards = storefront?.cards ?? []
  const current = storefront?.current_listing_id
    ? cards.find(({ listing_id }) => listing_id === storefront.current_listing_id)
    : currentStorefrontCard(storefront)
  if (current?.state !== 'STOREFRONT_CARD_STATE_CURRENT') return undefined
  return UPGRADES.get(current.code ?? '')
    ?.map((code) => cards.find((card) => card.code === code))
    .find(isOnOffer)
}
