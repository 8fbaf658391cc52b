/*
 * Answers what a team may buy, what it has and what its models have used, all computed on request
 * from `planOf` and `billingOf`. The handlers change nothing themselves. The storefront compares
 * each plan with the team's current one to set the card states, while the other two routes reshape
 * the same billing data into the client's types. Money and token counts leave as strings.
 */
import type {
  LlmBillingUsage,
  Storefront,
  StorefrontCard,
  Subscription,
} from '../../../web/src/composables/api/billing-types'
import { Failure } from '../core/failure'
import { controlPlane, get } from '../core/route'
import { billingOf, type Plan, planOf, PLANS } from '../world/billing'

const MICROS_PER_CREDIT = 1_000_000

/**
 * Used for the cards and for `current_listing_id` alike, so that the client can match one with the
 * other.
 */
const listingId = ({ code }: Plan) => `listing-${code}`

/**
 * The comparison with the current plan comes first, so a team on a plan of 0 cents sees it as
 * current. On a paid plan the same card is included, and without a current plan each card is
 * available.
 */
function cardState(plan: Plan, current: Plan | undefined) {
  if (plan === current) return 'STOREFRONT_CARD_STATE_CURRENT'
  const isIncluded = current && plan.monthlyCents === 0
  return isIncluded ? 'STOREFRONT_CARD_STATE_INCLUDED' : 'STOREFRONT_CARD_STATE_AVAILABLE'
}

function card(plan: Plan, current: Plan | undefined): StorefrontCard {
  // A free plan keeps its bare code and a paid one gets `-monthly`; the listing id has no such
  // ending in either case.
  const isFree = plan.monthlyCents === 0
  return {
    listing_id: listingId(plan),
    code: isFree ? plan.code : `${plan.code}-monthly`,
    name: plan.name,
    tagline: plan.tagline,
    features: [
      { text: `${plan.credits} Credits a month`, emphasis: true },
      ...plan.features.map((text) => ({ text })),
    ],
    target_plan_id: plan.code,
    period_iso8601: 'P1M',
    price_cents: String(plan.monthlyCents),
    currency_code: 'USD',
    state: cardState(plan, current),
    cta_kind: 'STOREFRONT_CTA_KIND_SUBSCRIBE',
    is_default_plan: isFree,
    eligibility: { eligible: true },
  }
}

export default controlPlane(
  get('/subscription/storefront', ({ state, team, query }): Storefront => {
    // A team that does not exist yet has no current plan, so the caller's own plan must not mark a
    // card here.
    const current = query.get('surface') === 'STOREFRONT_SURFACE_NEW_TEAM' ? undefined : planOf(state, team)
    return {
      cards: PLANS.map((plan) => card(plan, current)),
      current_listing_id: current && listingId(current),
    }
  }),

  get('/subscription/subscriptions', ({ state, team }): { subscriptions: Subscription[] } => {
    const { code, name, tagline, monthlyCents } = planOf(state, team)
    const price = {
      currency_code: 'USD',
      list_price_cents: String(monthlyCents),
      billing_interval_iso8601: 'P1M',
    }
    // For a team on the free plan the origin is set and the item has no price of its own, though
    // the plan's version still lists one.
    const subscription: Subscription = {
      subscription_id: `subscription-${team.id}`,
      status: 'SUBSCRIPTION_STATUS_ACTIVE',
      driver: 'SUBSCRIPTION_DRIVER_PLATFORM_BILLING',
      origin: team.freePlan ? 'SUBSCRIPTION_ORIGIN_DEFAULT_PLAN' : undefined,
      effective_base: true,
      current_period_end: billingOf(state, team).periodEnd,
      items: [
        {
          status: 'SUBSCRIPTION_ITEM_STATUS_ACTIVE',
          plan_id: code,
          plan: { plan_id: code, code, name, description: tagline, current_version: { prices: [price] } },
          price: team.freePlan ? undefined : price,
        },
      ],
    }
    return { subscriptions: [subscription] }
  }),

  get('/llm/billing-usage', ({ state, team }): LlmBillingUsage => {
    const { periodStart, periodEnd, usage } = billingOf(state, team)
    // A team without usage gets a 404 instead of a report full of zeros.
    if (usage.length === 0) throw new Failure(404, 'NOT_FOUND')
    // The limit turns credits into micros: 500 credits become `500000000`. The used amount is the
    // sum of the same micros that the models list one by one.
    return {
      period_start: periodStart,
      period_end: periodEnd,
      included: {
        has_budget: true,
        limit_micros: String(planOf(state, team).credits * MICROS_PER_CREDIT),
        used_micros: String(usage.reduce((sum, { micros }) => sum + micros, 0)),
      },
      overage: { total_micros: '0' },
      models: usage.map(({ model, inputTokens, outputTokens, micros }) => ({
        model,
        input_tokens: String(inputTokens),
        output_tokens: String(outputTokens),
        included_micros: String(micros),
        wallet_micros: '0',
      })),
    }
  }),
)
