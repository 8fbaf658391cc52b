/** A team's books. Money enters them in one place, `payInvoice`, so that wallet, ledger, invoices and plan agree. */
import { randomUUID } from 'node:crypto'
import type {
  BillingSettings,
  Invoice,
  PromoCreditBlock,
  WalletTransaction,
} from '../../../../web/src/composables/api/billing/billing-types'
import type { BillingProfile } from '../../../../web/src/composables/api/billing/invoice-types'
import { daysAgo, type Team } from '../teams'
import { type Currency, FREE_PLAN, type Interval, PERIOD_DAYS, planByCode, type Promotion } from './catalog'

/**
 * Holds all that is known of a team's money in one mutable `Books` object, and changes it as
 * orders are made and paid. `draftInvoice` puts an unpaid order at the front of the invoices,
 * together with the purchase it stands for. `payInvoice` later reads that purchase, and either
 * credits the ledger or writes a new subscription. The wallet's balance is not stored, but summed
 * from the ledger by `balanceOf`. `grantPlan` has to follow a plan payment, because `payInvoice`
 * changes the books and not the team's limits.
 */
export interface PaidPlan {
  id: string
  plan: string
  interval: Interval
  periodStart: string
  periodEnd: string
  mandateId?: string
  promotion?: Promotion
  cancelAtPeriodEnd?: boolean
  pendingChange?: { plan: string; interval: Interval }
  pastDue?: { since: string; invoiceId: string }
}

/**
 * `expiresIn` is a calendar year, such as 2030, and not a duration. `mandateId` is copied to the
 * subscription that the card pays for.
 */
export interface Card {
  id: string
  mandateId: string
  channel: string
  brand: string
  last4: string
  expiresIn: number
}

/** What the team gets for paying an invoice. */
export type Purchase =
  | { kind: 'wallet_topup' }
  | {
      /**
       * The kind decides what becomes of the present subscription: an initial purchase replaces it
       * under a new id, and the other two keep its id.
       */
      kind: 'subscription_initial' | 'subscription_upgrade' | 'subscription_renewal'
      plan: string
      interval: Interval
      promotion?: Promotion
    }

/**
 * The purchase stays beside the invoice, so that a payment which arrives later still knows what to
 * give the team. The id and the amount due are required here, because finding and paying an
 * invoice depend on them.
 */
export interface BookedInvoice {
  invoice: Invoice & { invoice_id: string; amount_due: number }
  purchase: Purchase
  lines: {
    invoice_line_id: string
    line_type: string
    description: string
    quantity: number
    unit_amount: number
    line_amount: number
    period_start?: string
    period_end?: string
  }[]
  receipts: {
    receipt_id: string
    receipt_no: string
    status: string
    amount: number
    currency: string
    received_at: string
    instrument_type: string
    instrument_brand: string
    instrument_last4: string
    provider_type: string
  }[]
}

/** One visit to a provider: to pay an invoice, or without an amount to save a card. */
export interface Intent {
  id: string
  secret: string
  channel: string
  invoiceId?: string
  isSetup: boolean
  /**
   * Makes `settle` put the card at the front of the saved ones, where it becomes the default.
   */
  savesCard: boolean
  /** PROCESSING: the provider has the money, and the books don't know yet. */
  status: 'REQUIRES_ACTION' | 'PROCESSING' | 'SUCCEEDED' | 'FAILED' | 'CANCELLED'
  failureCode?: string
  /**
   * Set once a card is charged, or while a saved card waits for its verification. Without it
   * `settle` does nothing.
   */
  card?: Card
  /** The payment that confirming this set-up has begun. */
  retryId?: string
}

export interface Books {
  currency: Currency
  /** Absent on the free plan. */
  subscription?: PaidPlan
  /** Newest first, like the ledger. A draft is an order that is not paid yet, and is not listed. */
  invoices: BookedInvoice[]
  /**
   * Newest first. Amounts carry no sign of their own: `direction` tells whether one is added or
   * taken away.
   */
  ledger: (WalletTransaction & { amount: number })[]
  promoBlocks: PromoCreditBlock[]
  /** The first one is the team's default. */
  cards: Card[]
  intents: Intent[]
  /** Everything that a provider has taken from a card since the seed. */
  charges: { invoiceId: string; kind: Purchase['kind']; amount: number }[]
  /** Keyed by idempotency key. */
  answers: Map<string, { request: string; answer: object }>
  profile?: BillingProfile
  overage?: BillingSettings
  /** The usage of each model in this period. */
  usage: { model: string; inputTokens: number; outputTokens: number; micros: number }[]
}

const SELLER = {
  brand_name: 'Tavro',
  legal_name: 'Tavro Stand-in Ltd.',
  address_line1: '1 Example Quay',
  city: 'Singapore',
  postal_code: '049999',
  country_code: 'SG',
  support_email: 'billing@tavro.test',
}

/**
 * Without a subscription these books stand for the free plan, since `planByCode` falls back to it.
 */
export const emptyBooks = (currency: Currency): Books => ({
  currency,
  invoices: [],
  ledger: [],
  promoBlocks: [],
  cards: [],
  intents: [],
  charges: [],
  answers: new Map(),
  usage: [],
})

/**
 * A period is a fixed number of days and not a calendar month: `P1M` from 1 January ends on 31
 * January, at the same UTC time.
 */
export const periodEndFrom = (start: string, interval: Interval) =>
  new Date(Date.parse(start) + PERIOD_DAYS[interval] * 24 * 3600_000).toISOString()

/**
 * Credits of 5000 and 500 and a debit of 50 give 5450. An empty ledger gives 0.
 */
export const balanceOf = ({ ledger }: Books) =>
  ledger.reduce((sum, { direction, amount }) => sum + (direction === 'CREDIT' ? amount : -amount), 0)

export const findInvoice = (books: Books, id: string | undefined) =>
  books.invoices.find(({ invoice }) => invoice.invoice_id === id)

export function addLedgerEntry(books: Books, entry: Books['ledger'][number]) {
  // The entry is spread last, so its own time or id wins over the defaults. It goes to the front
  // whatever its time, so older entries have to be added first.
  books.ledger.unshift({ wallet_txn_id: randomUUID(), occurred_at: daysAgo(0), ...entry })
}

/** An invoice keeps its own copy of the buyer's details. */
export function buyerOf(profile: BillingProfile): Pick<Invoice, 'billing_address' | 'buyer_tax_info'> {
  const { legal_name, billing_email, tax_type, tax_id, address_line1, address_line2, ...place } = profile
  return {
    billing_address: {
      name: legal_name,
      email: billing_email,
      line1: address_line1,
      line2: address_line2,
      ...place,
    },
    buyer_tax_info: { legal_name, tax_type, tax_id, country_code: place.country_code },
  }
}

export function draftInvoice(
  books: Books,
  purchase: Purchase,
  { subtotal, discount = 0, credit = 0, at = daysAgo(0) }: Amounts,
): BookedInvoice {
  // The total leaves out the credit, and the amount due takes it off: a subtotal of 10000 with a
  // discount of 2500 and a credit of 1000 has a total of 7500 and 6500 due.
  const due = subtotal - discount - credit
  const plan = purchase.kind === 'wallet_topup' ? undefined : purchase
  const description = plan ? `${planByCode(plan.plan).name} plan` : 'Wallet balance top-up'
  // Undefined for a top-up, so spreading it below adds no period to the invoice or its line.
  const period = plan && { period_start: at, period_end: periodEndFrom(at, plan.interval) }
  // The number comes from the length of the list: the first invoice is INV-1001, the next
  // INV-1002. Taking an invoice out of the list would make a later number repeat.
  const booked: BookedInvoice = {
    purchase,
    invoice: {
      invoice_id: randomUUID(),
      invoice_no: `INV-${1001 + books.invoices.length}`,
      status: 'INVOICE_STATUS_DRAFT',
      source: 'PLATFORM',
      correlation_type: purchase.kind,
      summary_description: description,
      currency: books.currency,
      subtotal_amount: subtotal,
      discount_amount: discount,
      credit_applied_amount: credit,
      total_amount: subtotal - discount,
      amount_due: due,
      outstanding_amount: due,
      paid_amount: 0,
      created_at: at,
      issued_at: at,
      due_at: at,
      ...period,
      seller: SELLER,
      ...(books.profile && buyerOf(books.profile)),
      discounts: plan?.promotion && [
        {
          invoice_discount_id: randomUUID(),
          deducted_minor: discount,
          promotion_code_text: plan.promotion.code,
          coupon_name: plan.promotion.name,
          percent_off_bps: plan.promotion.basisPoints,
        },
      ],
    },
    lines: [
      {
        invoice_line_id: randomUUID(),
        line_type: plan ? 'SUBSCRIPTION' : 'WALLET_TOPUP',
        description,
        quantity: 1,
        unit_amount: subtotal,
        line_amount: subtotal,
        ...period,
      },
    ],
    receipts: [],
  }
  books.invoices.unshift(booked)
  return booked
}

/**
 * `at` serves as the time of creation, issue and falling due, and as the start of the billed
 * period.
 */
type Amounts = { subtotal: number; discount?: number; credit?: number; at?: string }

/**
 * Does nothing when the subscription is not past due.
 */
export function voidOverdueInvoice(books: Books) {
  const overdue = findInvoice(books, books.subscription?.pastDue?.invoiceId)
  if (overdue) Object.assign(overdue.invoice, { status: 'INVOICE_STATUS_VOID', outstanding_amount: 0 })
}

/**
 * Has to run once for an invoice, because every call adds a receipt and gives the purchase again.
 * It doesn't look at the invoice's status: `settle` guards against a second run by the status of
 * the intent.
 */
export function payInvoice(books: Books, booked: BookedInvoice, card: Card, at = daysAgo(0)) {
  const { invoice, purchase, receipts } = booked
  invoice.status = 'INVOICE_STATUS_PAID'
  invoice.paid_amount = invoice.amount_due
  invoice.outstanding_amount = 0
  invoice.paid_at = at
  // The receipt takes the invoice's number, so INV-1001 gives RCT-1001. The provider is the
  // channel's code up to the first hyphen: "airwallex-hosted" gives "airwallex".
  receipts.push({
    receipt_id: randomUUID(),
    receipt_no: invoice.invoice_no!.replace('INV', 'RCT'),
    status: 'RECEIPT_STATUS_POSTED',
    amount: invoice.amount_due,
    currency: books.currency,
    received_at: at,
    instrument_type: 'CARD',
    instrument_brand: card.brand,
    instrument_last4: card.last4,
    provider_type: card.channel.split('-')[0]!,
  })
  if (purchase.kind === 'wallet_topup') {
    addLedgerEntry(books, {
      type: 'TOPUP',
      direction: 'CREDIT',
      amount: invoice.amount_due,
      reference_type: 'invoice',
      reference_id: invoice.invoice_id,
      invoice_no: invoice.invoice_no,
      occurred_at: at,
    })
    return
  }
  // This comes before the subscription is replaced, because the overdue invoice is found through
  // the old one.
  if (purchase.kind === 'subscription_initial') voidOverdueInvoice(books)
  const former = purchase.kind === 'subscription_initial' ? undefined : books.subscription
  // The object is written anew, so a pending change, a cancellation and a past-due mark all end
  // with the payment. The period runs from the payment's time. A promotion with 2 renewals is kept
  // for later, while one with 0 is not, and leaves the former promotion in place.
  books.subscription = {
    id: former?.id ?? randomUUID(),
    plan: purchase.plan,
    interval: purchase.interval,
    periodStart: at,
    periodEnd: periodEndFrom(at, purchase.interval),
    mandateId: card.mandateId,
    promotion: purchase.promotion?.renewals ? purchase.promotion : former?.promotion,
  }
}

/** Gives the team the limits of the plan that its books show. */
export function grantPlan(team: Team, books: Books) {
  const plan = planByCode(books.subscription?.plan)
  // Comparing by identity works because `planByCode` returns the catalog's own objects, and
  // `FREE_PLAN` itself for a missing or unknown code.
  team.freePlan = plan === FREE_PLAN
  // A copy, so that changing a team's limits can't change the catalog.
  team.claims = { ...plan.claims }
}
