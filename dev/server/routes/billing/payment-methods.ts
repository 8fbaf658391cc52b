/*
 * Lists, adds, reorders and removes the saved cards in a team's books. Adding takes two calls: the
 * first opens a setup intent, and the confirm call moves the card found on that intent into the
 * books. The order of `books.cards` matters, as the default card is put first. Confirming can also
 * charge the new card for an open invoice.
 */
import type {
  PaymentMethodSetupConfirmation,
  PaymentMethodSetupSession,
} from '../../../../web/src/composables/api/billing/payment-types'
import { Failure } from '../../core/failure'
import { controlPlane, del, get, post } from '../../core/route'
import { managedBooks } from '../../world/billing'
import { type Books, type Card, findInvoice } from '../../world/billing/books'
import {
  channelOf,
  chargeSavedCard,
  closeEarlierPlanPayments,
  descriptorOf,
  instrumentRecord,
  intentRecord,
  once,
  openIntent,
  savedCard,
} from '../../world/billing/payments'

/**
 * Filtering before prepending keeps a card from appearing twice, wherever it stood. The
 * subscription's mandate moves along, so that it names the same card as the head of the list.
 */
function makeDefault(books: Books, card: Card) {
  books.cards = [card, ...books.cards.filter((other) => other !== card)]
  if (books.subscription) books.subscription.mandateId = card.mandateId
}

export default controlPlane(
  get('/finance/payment-methods', (call) => {
    const books = managedBooks(call)
    return { payment_methods: books.cards.map((card) => instrumentRecord(books, card)) }
  }),

  post('/finance/payment-methods/setup-sessions', (call): PaymentMethodSetupSession => {
    const books = managedBooks(call)
    return once(call, books, () => {
      const channel = channelOf(call.body<{ provider_code?: string }>().provider_code ?? 'stripe').code
      const intent = openIntent(books, { channel, isSetup: true, savesCard: true })
      return { mandate_id: intent.id, checkout: descriptorOf({ team: call.team, books }, intent) }
    })
  }),

  /** Repeating the call saves no second card and pays nothing twice. */
  post('/finance/payment-methods/setup-sessions/{id}:confirm', (call): PaymentMethodSetupConfirmation => {
    const books = managedBooks(call)
    const payer = { team: call.team, books }
    const wish = call.body<{ set_as_default?: boolean; retry_open_invoice?: boolean }>()
    // The id of an ordinary payment intent is not accepted here and ends in the 404.
    const setup = books.intents.find(({ id, isSetup }) => isSetup && id === call.params.id)
    if (!setup) throw new Failure(404, 'PAYMENT_MANDATE_NOT_FOUND')
    if (setup.status === 'CANCELLED') return { mandate_status: 'PAYMENT_MANDATE_STATUS_EXPIRED' }
    const { card } = setup
    // No card has been accepted on the intent yet, so the client can ask again later.
    if (!card) return { mandate_status: 'PAYMENT_MANDATE_STATUS_PENDING' }

    // The status is set at once, so a repeated call skips this block and its wishes no longer
    // count.
    if (setup.status !== 'SUCCEEDED') {
      setup.status = 'SUCCEEDED'
      books.cards.push(card)
      if (wish.set_as_default) makeDefault(books, card)
      if (wish.retry_open_invoice) {
        closeEarlierPlanPayments(payer)
        // The invoice tied to the setup wins over the overdue one. With neither to be found,
        // `retryId` stays undefined and nothing is charged.
        const open = findInvoice(books, setup.invoiceId ?? books.subscription?.pastDue?.invoiceId)
        setup.retryId = open && chargeSavedCard(payer, open, card).id
      }
    }
    // Looked up by the stored id, so a repeated call reports the same retry as the first.
    const retry = books.intents.find(({ id }) => id === setup.retryId)
    return {
      mandate_status: 'PAYMENT_MANDATE_STATUS_ACTIVE',
      payment_method: instrumentRecord(books, card),
      open_invoice_retried: !!retry,
      retry_intent: retry && intentRecord(payer, retry),
    }
  }),

  post('/finance/payment-methods/{id}:set-default', (call) => {
    const books = managedBooks(call)
    makeDefault(books, savedCard(books, call.params.id))
    return {}
  }),

  del('/finance/payment-methods/{id}', (call) => {
    const books = managedBooks(call)
    const card = savedCard(books, call.params.id)
    // The card that a continuing subscription uses cannot go. Once the subscription is set to end
    // with its period, it can.
    if (books.subscription?.mandateId === card.mandateId && !books.subscription.cancelAtPeriodEnd) {
      throw new Failure(409, 'PAYMENT_METHOD_BOUND_TO_ACTIVE_SUBSCRIPTION')
    }
    books.cards = books.cards.filter((other) => other !== card)
  }),
)
