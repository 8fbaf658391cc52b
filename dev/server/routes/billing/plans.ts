/*
 * Answers the storefront, the subscription record and the model usage from a team's books. A
 * missing subscription in the books stands for the free plan, and each route handles that case.
 * The storefront makes one card per plan and interval, then rewrites state and eligibility when
 * the caller is choosing a plan for a new team. The `books` command replaces or inspects the same
 * books that the routes read, so its effect shows on the next request.
 */
import type {
  LlmBillingUsage,
  Storefront,
  StorefrontCard,
  Subscription,
  SubscriptionItem,
} from '../../../../web/src/composables/api/billing/billing-types'
import { Failure } from '../../core/failure'
import { controlPlane, get } from '../../core/route'
import type { State } from '../../core/state'
import { allBooks, booksOf, newCard, planOf, seedBooks, type Situation } from '../../world/billing'
import { type Books, emptyBooks, grantPlan, type PaidPlan } from '../../world/billing/books'
import {
  type Currency,
  FREE_PLAN,
  type Interval,
  INTERVALS,
  isUpgrade,
  type Plan,
  planByCode,
  PLANS,
  priceOf,
} from '../../world/billing/catalog'
import { daysAgo, roleIn, teams } from '../../world/teams'

const MICROS_PER_CREDIT = 1_000_000

/**
 * Compares one offer with the books to tell its state, when a change to it would take effect, and
 * whether it is already planned. The timing fields are left out altogether when there is no
 * subscription to change.
 */
function card(plan: Plan, interval: Interval, { subscription, currency }: Books): StorefrontCard {
  const isFree = plan === FREE_PLAN
  // Plan and interval must both match, so a team that pays monthly sees the yearly card of the
  // same plan as available. Without an offer the answer is false.
  const isThis = (offer?: { plan: string; interval: Interval }) =>
    offer?.plan === plan.code && offer.interval === interval
  const otherState = isFree ? 'INCLUDED' : 'AVAILABLE'
  // The free card is current only without a subscription; beside a paid plan it counts as
  // included.
  const state = isThis(subscription) || (isFree && !subscription) ? 'CURRENT' : otherState
  // Ending at the period's end leads to the free plan, so that flag marks the free card. A paid
  // card is marked by the pending change.
  const isNext = isFree ? subscription?.cancelAtPeriodEnd : isThis(subscription?.pendingChange)
  // The change route decides its timing with `isUpgrade` too, so the card and the quote agree.
  const isImmediate = subscription && isUpgrade(subscription, { plan: plan.code, interval })
  // The interval is part of the code, as in `go-yearly` for `P1Y` and `go-monthly` otherwise,
  // which keeps the listing ids of one plan's cards apart.
  const code = isFree ? plan.code : `${plan.code}-${interval === 'P1Y' ? 'yearly' : 'monthly'}`
  return {
    listing_id: `listing-${code}`,
    code,
    name: plan.name,
    tagline: plan.tagline,
    features: [
      { text: `${plan.credits} Credits a month`, emphasis: true },
      ...plan.features.map((text) => ({ text })),
    ],
    highlighted: plan.code === 'go',
    target_plan_id: plan.code,
    period_iso8601: interval,
    price_cents: String(priceOf(plan, interval, currency)),
    currency_code: currency,
    state: `STOREFRONT_CARD_STATE_${state}`,
    cta_kind: 'STOREFRONT_CTA_KIND_SUBSCRIBE',
    is_default_plan: isFree,
    eligibility: { eligible: true },
    ...(subscription && {
      change_timing: `STOREFRONT_CHANGE_TIMING_${isImmediate ? 'IMMEDIATE' : 'PERIOD_END'}`,
      change_effective_at: isImmediate ? undefined : subscription.periodEnd,
      scheduled_at: isNext ? subscription.periodEnd : undefined,
    }),
  }
}

/**
 * The free plan's item carries no price of its own, but its version still lists one.
 */
function item(plan: Plan, interval: Interval, currency: Currency): SubscriptionItem {
  const { code, name, tagline } = plan
  const price = {
    currency_code: currency,
    list_price_cents: String(priceOf(plan, interval, currency)),
    billing_interval_iso8601: interval,
  }
  return {
    status: 'SUBSCRIPTION_ITEM_STATUS_ACTIVE',
    plan_id: code,
    plan: { plan_id: code, code, name, description: tagline, current_version: { prices: [price] } },
    price: plan === FREE_PLAN ? undefined : price,
  }
}

/**
 * The first three fields are taken out because each may be absent and then leaves its part of the
 * record undefined. A pending change has no date of its own: it takes effect when the paid period
 * ends.
 */
const paidRecord = (
  { pastDue, pendingChange, promotion, ...paid }: PaidPlan,
  currency: Currency,
): Subscription => ({
  subscription_id: paid.id,
  status: pastDue ? 'SUBSCRIPTION_STATUS_PAST_DUE' : 'SUBSCRIPTION_STATUS_ACTIVE',
  driver: 'SUBSCRIPTION_DRIVER_PLATFORM_BILLING',
  effective_base: true,
  current_period_end: paid.periodEnd,
  cancel_at_period_end: paid.cancelAtPeriodEnd,
  default_mandate_id: paid.mandateId,
  past_due_since: pastDue?.since,
  active_renewal_invoice_id: pastDue?.invoiceId,
  items: [item(planByCode(paid.plan), paid.interval, currency)],
  pending_change: pendingChange && {
    target_plan_name: planByCode(pendingChange.plan).name,
    target_billing_interval: pendingChange.interval,
    effective_at: paid.periodEnd,
  },
  active_discounts: promotion && [
    {
      coupon_name: promotion.name,
      promotion_code: promotion.code,
      discount_type: 'COUPON_DISCOUNT_TYPE_PERCENTAGE',
      percent_off_bps: promotion.basisPoints,
      remaining_cycles: promotion.renewals,
    },
  ],
})

export default controlPlane(
  get('/subscription/storefront', (call): Storefront => {
    const isForNewTeam = call.query.get('surface') === 'STOREFRONT_SURFACE_NEW_TEAM'
    // Empty books keep the caller's present team from influencing the offers, and they fix the
    // currency to USD.
    const books = isForNewTeam ? emptyBooks('USD') : booksOf(call.state, call.team)
    // The free plan is kept for `P1M` only and so yields one card, while other plans yield one for
    // each entry in `INTERVALS`.
    const cards = PLANS.flatMap((plan) =>
      INTERVALS.filter((interval) => plan !== FREE_PLAN || interval === 'P1M').map((each) =>
        card(plan, each, books),
      ),
    )
    if (!isForNewTeam) {
      // Neither of the other states, included and available, ends in `CURRENT`, so the ending is
      // enough to find the card.
      return { cards, current_listing_id: cards.find(({ state }) => state?.endsWith('CURRENT'))?.listing_id }
    }
    // Looks through all teams, not just the one of the call, because the limit belongs to the user
    // as an owner.
    const ownsFreeTeam = [...teams(call.state).values()].some(
      (team) => team.freePlan && roleIn(team, call.user) === 'TEAM_ROLE_OWNER',
    )
    const refuse = (reason: string) => ({ eligible: false, reason })
    const free = ownsFreeTeam ? refuse('FREE_TEAM_LIMIT_REACHED') : { eligible: true }
    // The state is overwritten because empty books would make the free card current. Paid cards
    // are shown but refused, as a subscription needs an existing team.
    return {
      cards: cards.map((each) => ({
        ...each,
        state: 'STOREFRONT_CARD_STATE_AVAILABLE',
        eligibility: each.is_default_plan ? free : refuse('SUBSCRIBE_AFTER_TEAM_CREATED'),
      })),
    }
  }),

  get('/subscription/subscriptions', ({ state, team }): { subscriptions: Subscription[] } => {
    const { subscription, currency } = booksOf(state, team)
    // Stands in when the books hold no subscription. It has no period end, since nothing is
    // renewed.
    const free: Subscription = {
      subscription_id: `free-${team.id}`,
      status: 'SUBSCRIPTION_STATUS_ACTIVE',
      driver: 'SUBSCRIPTION_DRIVER_PLATFORM_FIXED_TERM',
      origin: 'SUBSCRIPTION_ORIGIN_DEFAULT_PLAN',
      effective_base: true,
      items: [item(FREE_PLAN, 'P1M', currency)],
    }
    return { subscriptions: [subscription ? paidRecord(subscription, currency) : free] }
  }),

  get('/llm/billing-usage', ({ state, team }): LlmBillingUsage => {
    const { subscription, usage } = booksOf(state, team)
    // Without a subscription the period starts now and ends 30 days ahead, so it moves along with
    // each request.
    return {
      period_start: subscription?.periodStart ?? daysAgo(0),
      period_end: subscription?.periodEnd ?? daysAgo(-30),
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

type BooksArgs = { team?: string; situation?: Situation; currency?: Currency; cards?: string[] }

export const commands = {
  /**
   * Tells what has been charged to a team (Northwind unless `team` names a slug). With a `situation` it first gets new
   * books in `currency`, and with `cards` (their last four digits) other saved cards.
   */
  books({ team: slug = 'northwind', situation, currency = 'USD', cards }: BooksArgs, state: State) {
    const team = [...teams(state).values()].find((each) => each.slug === slug)
    if (!team) throw new Failure(404, 'TEAM_NOT_FOUND')
    // The new books must be in place before `booksOf` reads them below, or the command would go on
    // with the old ones.
    if (situation) allBooks(state).set(team.id, seedBooks(situation, currency))
    const books = booksOf(state, team)
    // Brings the team in line with its new books; without a situation the plan is left alone.
    if (situation) grantPlan(team, books)
    // Replaces the saved cards and does not add to them, so an empty list removes them all.
    if (cards) books.cards = cards.map((last4) => newCard(last4))
    return { charges: books.charges, plan: planOf(state, team).code }
  },
}
