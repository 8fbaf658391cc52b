/** What subscribing does to a plan that was granted until a date. */
import { normalizePriceToMonthlyMinor } from '@/composables/api/billing/billing-periods'
import type { StorefrontCard, Subscription } from '@/composables/api/billing/billing-types'
import { planNameOf, planPriceOf } from '@/composables/api/billing/subscription-models'
import {
  activeSubscriptionPlanId,
  isFixedTermGrantSubscription,
} from '@/composables/api/billing/subscription-rules'
import { formatDate } from '@/utils/date-time'
import { firstText } from '@/utils/records'
import type { Translate } from '@/utils/translate'

/**
 * Without `grantCard`, `fixedTermNotice` looks the granted plan up in `catalog`. `quoteCurrency`
 * counts only when the card names no currency of its own.
 */
interface GrantSituation {
  card: StorefrontCard
  grant: Subscription
  grantCard?: StorefrontCard | null
  catalog: readonly StorefrontCard[]
  quoteCurrency?: string
}

/** Compares by monthly price where possible, else by the order of the catalog. */
function isLowerTier(
  { card, grant, grantCard, catalog, quoteCurrency }: GrantSituation,
  grantPlanId: string,
) {
  const currency = firstText(card.currency_code, quoteCurrency, 'USD').toUpperCase()
  const ownPrice = planPriceOf(grant, currency)
  const grantCurrency = firstText(grantCard?.currency_code, ownPrice?.currency, currency).toUpperCase()
  const monthly = normalizePriceToMonthlyMinor(card.price_cents, card.period_iso8601)
  const grantMonthly = grantCard
    ? normalizePriceToMonthlyMinor(grantCard.price_cents, grantCard.period_iso8601)
    : normalizePriceToMonthlyMinor(ownPrice?.cents, ownPrice?.interval)
  // Prices compare only when both monthly figures are non-zero and share a currency. 12,000 a year
  // is 1000 a month, below a grant of 2000, so that card is lower. Otherwise the catalog decides.
  if (monthly && grantMonthly && currency === grantCurrency) return monthly < grantMonthly
  const placeOf = (planId?: string) => catalog.findIndex(({ target_plan_id }) => target_plan_id === planId)
  const place = placeOf(card.target_plan_id)
  // `findIndex` gives -1 for a plan outside the catalog. An unlisted card is stopped by `place >=
  // 0`, and an unlisted grant has no place below it, so neither case counts as lower. This relies
  // on the catalog running from low to high.
  return !!grantCard && place >= 0 && place < placeOf(grantPlanId)
}

export function fixedTermNotice(situation: GrantSituation, t: Translate) {
  const { card, grant, catalog } = situation
  const date = formatDate(grant.current_period_end)
  // A missing end date parses to NaN, and NaN is never greater than the current time, so such a
  // grant counts as not running.
  const isRunning =
    isFixedTermGrantSubscription(grant) && Date.parse(grant.current_period_end ?? '') > Date.now()
  const planId = activeSubscriptionPlanId(grant) || situation.grantCard?.target_plan_id
  if (!isRunning || !date || !planId || !card.target_plan_id) return null
  // Has to come before the price comparison: the granted plan's yearly card at 20,000 is about
  // 1667 a month, below 2000, and would otherwise be announced as a downgrade.
  if (card.target_plan_id === planId) {
    return {
      kind: 'extend',
      tone: 'neutral',
      text: t('billing.checkout.fixedTermExtendNotice', { date }),
    } as const
  }
  // The default plan is skipped in this lookup. When no card is found, only the price carried by
  // the grant itself can still show that the new plan is lower.
  const grantCard =
    situation.grantCard ?? catalog.find((each) => each.target_plan_id === planId && !each.is_default_plan)
  if (!isLowerTier({ ...situation, grantCard }, planId)) return null
  const names = { targetPlan: card.name, currentPlan: grantCard?.name || planNameOf(grant), date }
  const text = t('billing.checkout.fixedTermDowngradeWarning', names)
  return { kind: 'downgrade-replace', tone: 'warning', text } as const
}
