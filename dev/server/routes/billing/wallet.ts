/*
 * Serves the finance endpoints of a team: wallet balance, ledger history, promotional credits,
 * invoices, payment options, top-ups and payment intents. The handlers keep no state of their own;
 * they work out their answers from the team's books, fetched anew on each call. A top-up passes
 * its checks, becomes a drafted invoice and is then collected, and the client can follow a payment
 * by reading its intent by id.
 */
import type {
  InvoicesPage,
  PromoCreditsPage,
  Wallet,
  WalletTransaction,
  WalletTransactionsPage,
} from '../../../../web/src/composables/api/billing/billing-types'
import type { PaymentOptions } from '../../../../web/src/composables/api/billing/payment-types'
import { Failure } from '../../core/failure'
import { limitOf, pageOf } from '../../core/paging'
import { controlPlane, get, post } from '../../core/route'
import { booksOf, managedBooks } from '../../world/billing'
import { balanceOf, draftInvoice } from '../../world/billing/books'
import { CHANNELS } from '../../world/billing/catalog'
import {
  channelOf,
  type Choice,
  collect,
  intentRecord,
  once,
  savedCard,
  settle,
} from '../../world/billing/payments'

/**
 * The page length shared by the lists here. Whatever limit comes out of the query, a page holds at
 * most 100 entries: a limit of 500 is cut to 100.
 */
const pageSize = (query: URLSearchParams) => Math.min(100, limitOf(query, 20))

/**
 * Promotional funding wins over the entry's own type, so such an entry is found under PROMO and
 * not under its type. An entry without a funding_type keeps its type as its category.
 */
const categoryOf = ({ funding_type, type }: WalletTransaction) =>
  funding_type?.endsWith('PROMOTIONAL') ? 'PROMO' : type

function isAskedFor(entry: WalletTransaction, query: URLSearchParams): boolean {
  // A missing or unreadable date parses to NaN, and comparisons with NaN are false. An absent
  // bound therefore leaves that side of the range open, and an entry without a time is never
  // outside it.
  const time = Date.parse(entry.occurred_at ?? '')
  // The start is inclusive and the end exclusive, so back-to-back ranges don't show an entry
  // twice.
  const isOutside =
    time < Date.parse(query.get('start_time') ?? '') || time >= Date.parse(query.get('end_time') ?? '')
  return !isOutside && (!query.has('category') || query.get('category') === categoryOf(entry))
}

export default controlPlane(
  get('/finance/wallet', ({ state, team }): { wallet: Wallet } => {
    const books = booksOf(state, team)
    // A team with an empty ledger has no wallet, which is a 404 and not a balance of zero.
    if (books.ledger.length === 0) throw new Failure(404, 'WALLET_NOT_FOUND')
    // Takes the first block as the next to expire, so promoBlocks has to be kept in order of
    // expiry. Without blocks this is undefined, and so are both expiry fields, while the
    // promotional balance is 0.
    const [expiring] = books.promoBlocks
    return {
      wallet: {
        currency: books.currency,
        display_balance_minor_units: String(balanceOf(books)),
        promotional_balance_minor_units: books.promoBlocks.reduce(
          (sum, block) => sum + Number(block.remaining_minor_units),
          0,
        ),
        promotional_next_expiry_at: expiring?.expires_at,
        promotional_next_expiry_minor_units: expiring?.remaining_minor_units,
      },
    }
  }),

  get('/finance/wallet/transactions', ({ state, team, query }): WalletTransactionsPage => {
    const entries = booksOf(state, team).ledger.filter((entry) => isAskedFor(entry, query))
    // Positions are counted in the filtered entries, so a cursor only fits a request with the same
    // filters. An absent parameter or an unknown id gives -1.
    const indexOf = (name: string) =>
      entries.findIndex(({ wallet_txn_id }) => wallet_txn_id === query.get(name))
    const before = indexOf('before_cursor')
    // An unknown cursor becomes -1 + 1 = 0 and starts again at the first page. Without cursor and
    // offset, Number(null) is 0 as well.
    const after = query.has('cursor') ? indexOf('cursor') + 1 : Number(query.get('offset'))
    // A before_cursor that is found wins over cursor and offset. With 20 to a page and the cursor
    // at index 30, the page is 10 to 29; at index 5 it is the shorter 0 to 4, as the entry itself
    // is left out.
    const start = before < 0 ? after : Math.max(0, before - pageSize(query))
    const end = before < 0 ? start + pageSize(query) : before
    const transactions = entries.slice(start, end)
    return {
      transactions,
      total: entries.length,
      has_prev: start > 0,
      has_more: end < entries.length,
      prev_cursor: transactions[0]?.wallet_txn_id,
      next_cursor: transactions.at(-1)?.wallet_txn_id,
    }
  }),

  get('/finance/wallet/promo-credits', ({ state, team, query }): PromoCreditsPage => {
    const { promoBlocks } = booksOf(state, team)
    return { credits: pageOf(promoBlocks, query, pageSize(query)), total: promoBlocks.length }
  }),

  get('/finance/invoices', (call): InvoicesPage => {
    // Drafts are dropped before paging, so the total counts only issued invoices.
    const issued = managedBooks(call)
      .invoices.map(({ invoice }) => invoice)
      .filter(({ status }) => status !== 'INVOICE_STATUS_DRAFT')
    return { invoices: pageOf(issued, call.query, pageSize(call.query)), total: issued.length }
  }),

  get('/finance/payment/options', ({ state, team, query }): PaymentOptions => {
    const amount = Number(query.get('amount_cents'))
    const providers = CHANNELS.map((channel, index) => {
      const [min, max] = channel.range[booksOf(state, team).currency]
      // Without an amount the value is 0, which is never too small, so the client can list the
      // channels before a sum is chosen. With a range of 500 to 10000, 300 is too small, 20000 is
      // too much, and both ends are allowed.
      const isTooSmall = amount > 0 && amount < min
      const reason = isTooSmall ? 'minimum amount not met' : 'exceeds maximum amount'
      const available = !isTooSmall && amount <= max
      return {
        provider_code: channel.code,
        provider_type: channel.type,
        provider_name: channel.name,
        is_prod: true,
        available,
        unavailable_reason: available ? undefined : reason,
        supports_mit: true,
        is_default_subscription: index === 0,
        is_default_topup: index === 0,
        min_amount_cents: String(min),
        max_amount_cents: String(max),
      }
    })
    return { providers, self_serve_billing_open: true }
  }),

  post('/finance/wallet/topup', (call) => {
    const books = managedBooks(call)
    return once(call, books, () => {
      const order = call.body<Choice & { amount_cents: string }>('amount_cents')
      // Allows digits only, without sign or decimals. Fifteen digits stay below
      // Number.MAX_SAFE_INTEGER, so the conversion to a number is exact.
      if (!/^\d{1,15}$/.test(order.amount_cents)) throw new Failure(400, 'FINANCE_INVALID_ARGUMENT')
      const subtotal = Number(order.amount_cents)
      const { payment_instrument_id: cardId } = order
      // A saved card brings its own channel, and the provider_code of the order is then not used
      // for the range.
      const [min, max] = channelOf(cardId ? savedCard(books, cardId).channel : order.provider_code).range[
        books.currency
      ]
      if (subtotal < min) throw new Failure(400, 'PAYMENT_AMOUNT_BELOW_MINIMUM')
      if (subtotal > max) throw new Failure(400, 'PAYMENT_AMOUNT_EXCEEDS_MAXIMUM')
      // The invoice is drafted only after the range checks, so a refused amount never gets this
      // far.
      const booked = draftInvoice(books, { kind: 'wallet_topup' }, { subtotal })
      return collect({ team: call.team, books }, booked, order, 'SUCCEEDED')
    })
  }),

  get('/finance/payment/intents/{id}', (call) => {
    const payer = { team: call.team, books: managedBooks(call) }
    const intent = payer.books.intents.find(({ id }) => id === call.params.id)
    if (!intent) throw new Failure(404, 'PAYMENT_INTENT_NOT_FOUND')
    const record = intentRecord(payer, intent)
    // Reading an intent makes the server ask the provider, so the next read knows more.
    settle(payer, intent)
    return { intent: record }
  }),
)
