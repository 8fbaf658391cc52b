/*
 * Sells, changes and ends a team's paid plan. Previews and purchases share `quoteOrder` and
 * `quoteChange`, so the price shown and the price charged come from the same calculation. A plan
 * change takes two steps: the preview hands out a timestamp and a fingerprint, and the change call
 * must send both back. Routes that collect money run through `payForPlan`, which first closes
 * earlier plan payments and then lets the route draft or find an invoice and pass it to `collect`.
 */
import type {
  CheckoutPreview,
  CheckoutResult,
  SubscriptionChangePreview,
} from '../../../../web/src/composables/api/billing/payment-types'
import type { Call } from '../../core/call'
import { Failure } from '../../core/failure'
import { controlPlane, post } from '../../core/route'
import { managedBooks } from '../../world/billing'
import {
  type BookedInvoice,
  type Books,
  draftInvoice,
  findInvoice,
  grantPlan,
  periodEndFrom,
  voidOverdueInvoice,
} from '../../world/billing/books'
import {
  FREE_PLAN,
  INTERVALS,
  isUpgrade,
  PERIOD_DAYS,
  planByCode,
  priceOf,
  PROMOTIONS,
} from '../../world/billing/catalog'
import {
  type Choice,
  closeEarlierPlanPayments,
  collect,
  once,
  type Payer,
} from '../../world/billing/payments'
import { daysAgo } from '../../world/teams'

type Order = Choice & { plan_id: string; billing_interval: string; promotion_code?: string }
/**
 * The preview asks only for the two target fields. The change call also requires the timestamp and
 * the fingerprint from that preview.
 */
type Change = Choice & {
  target_plan_id: string
  target_billing_interval: string
  proration_timestamp?: string
  preview_fingerprint?: string
  acknowledge_forfeited_credit?: boolean
}

/**
 * 30 minutes, or 1,800,000 milliseconds.
 */
const QUOTE_LIFE_MS = 30 * 60_000
const DAY_MS = 24 * 3600_000

/**
 * Narrows the free text of a request to a plan and interval that can be sold. The free plan is
 * refused, as a team returns to it by ending its subscription and not by a purchase.
 */
function offerOf(planId: string, intervalText: string) {
  const interval = INTERVALS.find((each) => each === intervalText)
  if (planByCode(planId) === FREE_PLAN)
    throw new Failure(400, 'SUBSCRIPTION_INVALID_ARGUMENT__PLAN_NOT_SELLABLE')
  if (!interval) throw new Failure(400, 'SUBSCRIPTION_INVALID_ARGUMENT__PRICE_UNAVAILABLE')
  return { plan: planId, interval }
}

/**
 * Discounts are in basis points: a subtotal of 2000 with 2500 points gives 2000 * 2500 / 10000 =
 * 500 off. Without a promotion the discount is 0.
 */
function quoteOrder(call: Call, { currency }: Books) {
  const order = call.body<Order>('plan_id', 'billing_interval')
  const offer = offerOf(order.plan_id, order.billing_interval)
  // The typed code is raised to upper case before the comparison. An empty code counts as none,
  // while an unknown one is refused and not silently ignored.
  const promotion = PROMOTIONS.find(({ code }) => code === order.promotion_code?.toUpperCase())
  if (order.promotion_code && !promotion) throw new Failure(400, 'PROMOTION_CODE_INVALID_OR_EXPIRED')
  const subtotal = priceOf(planByCode(offer.plan), offer.interval, currency)
  return {
    offer,
    promotion,
    subtotal,
    discount: Math.round((subtotal * (promotion?.basisPoints ?? 0)) / 10_000),
  }
}

/**
 * The books hold at most one subscription, so the id in the path only confirms that the client
 * means the present one.
 */
function subscriptionOf({ params }: Call, { subscription }: Books) {
  if (!subscription || subscription.id !== params.id) throw new Failure(404, 'SUBSCRIPTION_NOT_FOUND')
  return subscription
}

/** An upgrade begins a new period; the whole days that are left of the old one are credited. */
function quoteChange(call: Call, books: Books, at: string) {
  const change = call.body<Change>('target_plan_id', 'target_billing_interval')
  const offer = offerOf(change.target_plan_id, change.target_billing_interval)
  const current = subscriptionOf(call, books)
  const isSame = current.plan === offer.plan && current.interval === offer.interval
  // An overdue plan has to be paid or ended before it can change, and a change to the same plan
  // and interval is refused.
  if (current.pastDue || isSame) throw new Failure(409, 'SUBSCRIPTION_STATE_CONFLICT')
  const isImmediate = isUpgrade(current, offer)
  // With 10 days and 5 hours left, 10 days count. A period that is already over gives 0, not a
  // negative number.
  const daysLeft = Math.max(0, Math.floor((Date.parse(current.periodEnd) - Date.parse(at)) / DAY_MS))
  // Wallet top-ups are left out because they paid for no plan. The first match counts, so the
  // order of `books.invoices` decides which payment is credited.
  const isPaidPlan = ({ invoice, purchase }: BookedInvoice) =>
    purchase.kind !== 'wallet_topup' && invoice.status === 'INVOICE_STATUS_PAID'
  const paid = Number(books.invoices.find(isPaidPlan)?.invoice.total_amount)
  const charge = isImmediate ? priceOf(planByCode(offer.plan), offer.interval, books.currency) : 0
  // Rounded down: 3000 paid with 10 days left of a 30-day period gives 1000. A change that waits
  // for the period's end charges and credits nothing.
  const unused = isImmediate ? Math.floor((paid * daysLeft) / PERIOD_DAYS[current.interval]) : 0
  // Joins what the quote depends on, so a different plan, price or credit gives a different text.
  // The time itself is not part of it.
  const fingerprint = [current.plan, current.interval, offer.plan, offer.interval, charge, unused].join(':')
  // The credit never exceeds the charge: with 1000 unused and a charge of 800, the credit is 800
  // and 200 would be forfeited.
  return { offer, current, isImmediate, charge, unused, credit: Math.min(charge, unused), fingerprint }
}

/**
 * The closing of earlier payments lies inside `once`, together with the work. It comes first, so
 * that the work judges the books as the closing left them.
 */
function payForPlan(call: Call, work: (payer: Payer) => CheckoutResult): CheckoutResult {
  const payer = { team: call.team, books: managedBooks(call) }
  return once(call, payer.books, () => {
    closeEarlierPlanPayments(payer)
    return work(payer)
  })
}

export default controlPlane(
  post('/subscription/billing/checkout:preview', (call): CheckoutPreview => {
    const books = managedBooks(call)
    const { promotion, subtotal, discount } = quoteOrder(call, books)
    return {
      currency: books.currency,
      subtotal_minor: String(subtotal),
      discount_minor: String(discount),
      amount_due_minor: String(subtotal - discount),
      discount_breakdown: promotion && [
        {
          coupon_id: promotion.code,
          sequence_order: 1,
          coupon_name: promotion.name,
          promotion_code: promotion.code,
          discount_type: 'COUPON_DISCOUNT_TYPE_PERCENTAGE',
          percent_off_bps: promotion.basisPoints,
          deducted_minor: String(discount),
        },
      ],
    }
  }),

  post('/subscription/billing/checkout', (call) =>
    payForPlan(call, (payer) => {
      const { books } = payer
      // An overdue subscription does not stand in the way of a new checkout; one in good order
      // does.
      if (books.subscription && !books.subscription.pastDue)
        throw new Failure(409, 'SUBSCRIPTION_ALREADY_ACTIVE')
      const { offer, promotion, subtotal, discount } = quoteOrder(call, books)
      const booked = draftInvoice(
        books,
        { kind: 'subscription_initial', ...offer, promotion },
        { subtotal, discount },
      )
      return collect(payer, booked, call.body<Choice>(), 'ACTIVATED')
    }),
  ),

  post('/subscription/billing/subscriptions/{id}/change:preview', (call): SubscriptionChangePreview => {
    const books = managedBooks(call)
    // One instant serves both the calculation and the timestamp sent back, so the change call can
    // repeat the same sum.
    const now = daysAgo(0)
    const { offer, current, isImmediate, charge, unused, credit, fingerprint } = quoteChange(call, books, now)
    return {
      timing: isImmediate ? 'IMMEDIATE' : 'PERIOD_END',
      currency: books.currency,
      new_charge_minor: String(charge),
      unused_credit_minor: String(unused),
      forfeited_credit_minor: String(unused - credit),
      amount_due_minor: String(charge - credit),
      next_period_end: isImmediate ? periodEndFrom(now, offer.interval) : current.periodEnd,
      proration_timestamp: now,
      preview_fingerprint: fingerprint,
    }
  }),

  post('/subscription/billing/subscriptions/{id}:change-plan', (call) =>
    payForPlan(call, (payer) => {
      const change = call.body<Change>('proration_timestamp', 'preview_fingerprint')
      // Named as required in the body call above, which is why the type's optional mark can be
      // overruled here.
      const quotedAt = change.proration_timestamp!
      // Quoted again at the time of the preview and not at the present, since otherwise a day
      // boundary in between would change the credit.
      const { offer, current, isImmediate, charge, unused, credit, fingerprint } = quoteChange(
        call,
        payer.books,
        quotedAt,
      )
      // The distance counts in both directions, so a timestamp far in the future is as stale as an
      // old one. A text that is no date gives NaN and fails the comparison too.
      const isFresh = Math.abs(Date.now() - Date.parse(quotedAt)) < QUOTE_LIFE_MS
      if (!isFresh || fingerprint !== change.preview_fingerprint)
        throw new Failure(409, 'PRORATION_PREVIEW_STALE')
      // A scheduled change needs no invoice. It takes the place of a planned cancellation, because
      // only one of them can happen at the period's end.
      if (!isImmediate) {
        current.pendingChange = offer
        current.cancelAtPeriodEnd = false
        return { status: 'SCHEDULED', timing: 'PERIOD_END' }
      }
      // Asks for consent before credit is lost. In the example of 1000 unused against a charge of
      // 800, the missing 200 must be acknowledged.
      if (unused > credit && !change.acknowledge_forfeited_credit) {
        throw new Failure(400, 'FORFEITED_CREDIT_ACKNOWLEDGEMENT_REQUIRED')
      }
      const booked = draftInvoice(
        payer.books,
        { kind: 'subscription_upgrade', ...offer },
        { subtotal: charge, credit },
      )
      return collect(payer, booked, change, 'APPLIED')
    }),
  ),

  post('/subscription/billing/subscriptions/{id}:pay-past-due', (call) =>
    payForPlan(call, (payer) => {
      // Looked up after earlier payments were closed, so an invoice no longer overdue by then ends
      // in the 409.
      const overdue = findInvoice(payer.books, subscriptionOf(call, payer.books).pastDue?.invoiceId)
      if (!overdue) throw new Failure(409, 'INVOICE_NOT_OPEN')
      return collect(payer, overdue, call.body<Choice>(), 'PAID')
    }),
  ),

  post('/subscription/billing/subscriptions/{id}/scheduled-change:cancel', (call) => {
    const subscription = subscriptionOf(call, managedBooks(call))
    if (!subscription.pendingChange) throw new Failure(409, 'SUBSCRIPTION_STATE_CONFLICT')
    subscription.pendingChange = undefined
    return {}
  }),

  post('/subscription/billing/subscriptions/{id}:cancel-at-period-end', (call) => {
    const books = managedBooks(call)
    // Done before the subscription is read, so that the lines below work on what the closing left
    // in the books.
    closeEarlierPlanPayments({ team: call.team, books })
    const subscription = subscriptionOf(call, books)
    const cancels = call.body<{ cancel_at_period_end: boolean }>('cancel_at_period_end').cancel_at_period_end
    subscription.cancelAtPeriodEnd = cancels
    // Cancelling drops a planned change. Taking the cancellation back does not restore it.
    if (cancels) subscription.pendingChange = undefined
    // An overdue plan ends at once instead of waiting for the period's end. The invoice is voided
    // while the subscription that names it is still there, and `grantPlan` comes last so that it
    // finds the books without a subscription.
    if (cancels && subscription.pastDue) {
      voidOverdueInvoice(books)
      books.subscription = undefined
      grantPlan(call.team, books)
    }
    return {}
  }),
)
