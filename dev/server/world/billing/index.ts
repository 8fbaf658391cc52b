/** The books of every team, and how they stand at the first start. */
import { randomUUID } from 'node:crypto'
import type { Call } from '../../core/call'
import { Failure } from '../../core/failure'
import { slice, type State } from '../../core/state'
import { daysAgo, managesTeam, NORTHWIND, type Team, teams } from '../teams'
import { addLedgerEntry, type Books, type Card, draftInvoice, emptyBooks, payInvoice } from './books'
import { type Currency, EMPTY_CARD, planByCode, priceOf } from './catalog'
import { settle } from './payments'

/**
 * Keeps the books of each team in a slice of the state, and makes them when they are first asked
 * for. `seedBooks` goes through a year of drafts and payments with the same functions that live
 * orders use, so that the seeded invoices, ledger and subscription agree. `booksOf` is the way in
 * for code that has a team, and `managedBooks` puts a check of the user's role before it. After a
 * restore, payments that were still in progress are settled.
 */
export type Situation = 'free' | 'paid' | 'past-due' | 'changing'

/**
 * A team whose slug is not listed starts with free books in USD.
 */
const SITUATIONS_BY_SLUG: Record<string, [Situation, Currency]> = {
  'kita-port': ['past-due', 'JPY'],
  'dhow-lines': ['changing', 'KWD'],
}

const NORTHWIND_PROFILE = {
  legal_name: 'Northwind Freight B.V.',
  billing_email: 'accounts@northwind.test',
  tax_type: 'VAT',
  tax_id: 'NL000099998B57',
  country_code: 'NL',
  address_line1: 'Voorbeeldkade 12',
  address_line2: '',
  city: 'Rotterdam',
  region: '',
  postal_code: '3072 AP',
}

/**
 * The expiry is relative to the present UTC year, so -1 gives an expired card whenever the seed
 * runs.
 */
export const newCard = (last4: string, brand = 'visa', channel = 'stripe', years = 3): Card => ({
  id: randomUUID(),
  mandateId: randomUUID(),
  channel,
  brand,
  last4,
  expiresIn: new Date().getUTCFullYear() + years,
})

/** Books that have come about by payments, month after month. */
export function seedBooks(situation: Situation, currency: Currency): Books {
  const books = emptyBooks(currency)
  if (situation === 'free') return books
  // The profile has to be there before the first draft, because `draftInvoice` copies the buyer's
  // details at that moment.
  if (situation === 'paid') books.profile = { ...NORTHWIND_PROFILE }
  // The past-due team's default card is one that declines later charges. The seeded months still
  // get paid with it, since `payInvoice` doesn't look at the digits.
  const card = newCard(situation === 'past-due' ? EMPTY_CARD : '4242')
  books.cards.push(card, newCard('4444', 'mastercard', 'airwallex'), newCard('0005', 'amex', 'stripe', -1))
  const plan = situation === 'changing' ? 'pro' : 'go'
  const subtotal = priceOf(planByCode(plan), 'P1M', currency)
  // The kind is worked out at every call: the first bill finds no subscription and is the initial
  // one, and later bills are renewals.
  const bill = (days: number) =>
    draftInvoice(
      books,
      { kind: books.subscription ? 'subscription_renewal' : 'subscription_initial', plan, interval: 'P1M' },
      { subtotal, at: daysAgo(days) },
    )
  // A period lasts 30 days, so a payment 31 days ago has run out since yesterday, and one 12 days
  // ago has 18 days left.
  const lastPaid = situation === 'past-due' ? 31 : 12
  // Oldest first, because invoices and ledger entries are added at the front. With 12 as the last
  // payment, the first lies 342 days back.
  for (let month = 11; month >= 0; month--) {
    const days = lastPaid + month * 30
    payInvoice(books, bill(days), card, daysAgo(days))
    // A single top-up falls a day after the last payment but one: 41 days ago when that payment
    // was 42 days ago.
    if (month !== 1) continue
    const topup = draftInvoice(books, { kind: 'wallet_topup' }, { subtotal: 5000, at: daysAgo(days - 1) })
    payInvoice(books, topup, card, daysAgo(days - 1))
  }
  if (situation === 'changing') books.subscription!.pendingChange = { plan: 'go', interval: 'P1M' }
  if (situation === 'past-due') {
    // This renewal is drafted but not paid. Its status moves from draft to open, as a draft would
    // not be listed.
    const { invoice } = bill(1)
    invoice.status = 'INVOICE_STATUS_OPEN'
    books.subscription!.pastDue = { since: daysAgo(1), invoiceId: invoice.invoice_id }
  }
  seedSpending(books)
  return books
}

function seedSpending(books: Books) {
  // Runs from day 30 down to day 13, which makes 18 charges, oldest first. The amounts are the
  // same at every start: day 30 gives 20 + 1110 % 90 = 50.
  for (let day = 30; day > 12; day--) {
    addLedgerEntry(books, {
      type: 'CHARGE',
      direction: 'DEBIT',
      amount: 20 + ((day * 37) % 90),
      occurred_at: daysAgo(day),
      llm_details: { model: day % 3 ? 'Deep' : 'Swift', input_tokens: day * 4130, output_tokens: day * 310 },
    })
  }
  const reason = 'Thanks for your feedback'
  books.promoBlocks.push({
    block_id: randomUUID(),
    origin: 'PROMO_CREDIT_ORIGIN_REWARD',
    status: 'PROMO_CREDIT_BLOCK_STATUS_AVAILABLE',
    amount_minor_units: 500,
    remaining_minor_units: 500,
    currency: books.currency,
    granted_at: daysAgo(5),
    expires_at: daysAgo(-55),
    reason,
  })
  // The grant is entered in the ledger too, because `balanceOf` doesn't count promotional blocks.
  addLedgerEntry(books, {
    type: 'ADJUST',
    direction: 'CREDIT',
    funding_type: 'WALLET_FUNDING_TYPE_PROMOTIONAL',
    reference_type: 'grant',
    amount: 500,
    reason,
    occurred_at: daysAgo(5),
  })
  books.usage = [
    { model: 'Deep', inputTokens: 9_412_000, outputTokens: 688_300, micros: 611_420_000 },
    { model: 'Swift', inputTokens: 14_050_500, outputTokens: 1_204_900, micros: 104_830_000 },
  ]
}

/** Keyed by team id. */
export const allBooks = slice('books', () => new Map([[NORTHWIND, seedBooks('paid', 'USD')]]), {
  // The provider's notice of a payment was still on its way.
  onRestore(restored, state) {
    for (const [teamId, books] of restored) {
      // Books whose team is gone are passed over. `settle` itself leaves alone every intent that
      // is not in progress.
      const team = teams(state).get(teamId)
      if (team) for (const intent of books.intents) settle({ team, books }, intent)
    }
  },
})

export function booksOf(state: State, team: Team): Books {
  const books =
    allBooks(state).get(team.id) ?? seedBooks(...(SITUATIONS_BY_SLUG[team.slug] ?? ['free', 'USD']))
  // Storing new books makes later calls get the same object, with the changes made to it.
  allBooks(state).set(team.id, books)
  return books
}

export const planOf = (state: State, team: Team) => planByCode(booksOf(state, team).subscription?.plan)

/** The books of the call's team, for its owner and admins only. */
export function managedBooks({
  state,
  team,
  user,
  url,
}: Pick<Call, 'state' | 'team' | 'user' | 'url'>): Books {
  // The role is checked first, so a refused call makes no books.
  if (managesTeam(team, user)) return booksOf(state, team)
  throw new Failure(
    403,
    url.pathname.includes('/subscription/') ? 'SUBSCRIPTION_FORBIDDEN' : 'FINANCE_FORBIDDEN',
  )
}
