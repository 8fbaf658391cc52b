/** How an invoice gets paid: at once from a saved card, or by the payer at a provider. */
import { randomUUID } from 'node:crypto'
import type {
  CheckoutDescriptor,
  CheckoutResult,
  PaymentInstrument,
  PaymentIntent,
} from '../../../../web/src/composables/api/billing/payment-types'
import type { Call } from '../../core/call'
import { Failure } from '../../core/failure'
import type { Team } from '../teams'
import {
  type BookedInvoice,
  type Books,
  type Card,
  findInvoice,
  grantPlan,
  type Intent,
  payInvoice,
} from './books'
import { CHANNELS, EMPTY_CARD, VERIFIED_CARD } from './catalog'

/**
 * Brings an invoice to payment by way of an intent, which records one attempt. `collect` either
 * charges a saved card through `chargeSavedCard`, or opens an intent and answers with what the
 * provider's form needs. `capture` notes the charge and sets the intent to PROCESSING; `settle`
 * then pays the invoice and grants the plan. The two are separate steps so that a payment can rest
 * between them, and be settled later by a restore or by the next order for a plan.
 */
export type Choice = { payment_instrument_id?: string; provider_code?: string }
/**
 * The two go together because settling a plan payment changes both the books and the team's
 * limits.
 */
export type Payer = { team: Team; books: Books }

export function channelOf(code: string | undefined) {
  const channel = CHANNELS.find((each) => each.code === code)
  // A missing code and an unknown one are both answered with 400, under different failure codes.
  if (!channel) throw new Failure(400, code ? 'PAYMENT_PROVIDER_NOT_FOUND' : 'PAYMENT_METHOD_REQUIRED')
  return channel
}

/**
 * A card is good through the end of its year in UTC: one with 2030 expires when 2031 begins.
 */
const isExpired = (card: Card) => card.expiresIn < new Date().getUTCFullYear()

export function savedCard(books: Books, id: string): Card {
  const card = books.cards.find((each) => each.id === id)
  if (!card) throw new Failure(404, 'PAYMENT_METHOD_NOT_FOUND')
  return card
}

export function instrumentRecord(books: Books, card: Card): PaymentInstrument {
  // Throws when the card's channel is not in the catalog.
  const channel = channelOf(card.channel)
  return {
    payment_instrument_id: card.id,
    status: `PAYMENT_INSTRUMENT_STATUS_${isExpired(card) ? 'EXPIRED' : 'ACTIVE'}`,
    mandate_id: card.mandateId,
    mandate_status: 'PAYMENT_MANDATE_STATUS_ACTIVE',
    instrument_type: 'PAYMENT_INSTRUMENT_TYPE_CARD',
    display_brand: card.brand,
    display_last4: card.last4,
    exp_month: 12,
    exp_year: card.expiresIn,
    is_team_default: books.cards[0] === card,
    supports_mit: true,
    provider_code: channel.code,
    provider_type: channel.type,
    provider_name: channel.name,
    provider_active: true,
    provider_is_prod: true,
  }
}

/** Runs `work` once for each idempotency key: a repeated call gets the first answer again. */
export function once<Answer extends object>(call: Call, books: Books, work: () => Answer): Answer {
  // The key is taken out of the body, so that what gets compared is the order itself.
  const { idempotency_key: key, ...body } = call.body<Record<string, string>>('idempotency_key')
  // A quote that is read anew has a new time, and is the same order as long as its fingerprint is.
  const request = JSON.stringify([call.url.pathname, { ...body, proration_timestamp: undefined }])
  const known = books.answers.get(key!)
  // The same key with another path or body is a conflict, and not a repeat.
  if (known && known.request !== request) throw new Failure(409, 'IDEMPOTENCY_KEY_CONFLICT')
  if (known) return known.answer as Answer
  // When the work throws, nothing is stored, and the same key can be used for another try.
  const answer = work()
  books.answers.set(key!, { request, answer })
  return answer
}

export function openIntent(
  books: Books,
  fields: Pick<Intent, 'channel' | 'invoiceId' | 'isSetup' | 'savesCard'>,
) {
  const intent: Intent = { id: randomUUID(), secret: randomUUID(), status: 'REQUIRES_ACTION', ...fields }
  books.intents.push(intent)
  return intent
}

/**
 * A set-up intent gives its id as `consent_id`, and a payment as `intent_id`. The channel's type
 * then decides which form is mounted.
 */
export function descriptorOf({ team, books }: Payer, intent: Intent): CheckoutDescriptor {
  const channel = channelOf(intent.channel)
  const common = {
    provider_code: channel.code,
    client_secret: intent.secret,
    ...(intent.isSetup ? { consent_id: intent.id } : { intent_id: intent.id }),
  }
  if (channel.type === 'stripe') {
    const mount_kind = intent.isSetup ? 'STRIPE_SETUP_ELEMENT' : 'STRIPE_PAYMENT_ELEMENT'
    return { ...common, mount_kind, publishable_key: 'stand-in' }
  }
  const mount_kind = channel.isHosted ? 'AIRWALLEX_HPP' : 'AIRWALLEX_DROPIN'
  return { ...common, mount_kind, env: 'demo', customer_id: team.id, currency: books.currency }
}

export const intentRecord = (payer: Payer, intent: Intent): PaymentIntent => ({
  intent_id: intent.id,
  status: `PAYMENT_INTENT_STATUS_${intent.status}`,
  failure_code: intent.failureCode,
  invoice_id: intent.invoiceId,
  checkout: intent.status === 'REQUIRES_ACTION' ? descriptorOf(payer, intent) : undefined,
})

/** Lets the provider charge the card. The books learn of it in `settle`. */
export function capture(books: Books, intent: Intent, card: Card) {
  // The intent has to name an invoice that is in these books.
  const { invoice, purchase } = findInvoice(books, intent.invoiceId)!
  books.charges.push({ invoiceId: invoice.invoice_id, kind: purchase.kind, amount: invoice.amount_due })
  intent.card = card
  intent.status = 'PROCESSING'
}

export function settle({ team, books }: Payer, intent: Intent) {
  // This makes repeated calls harmless: the first one moves the intent to SUCCEEDED, and later
  // ones return here.
  if (intent.status !== 'PROCESSING' || !intent.card) return
  const booked = findInvoice(books, intent.invoiceId)!
  intent.status = 'SUCCEEDED'
  // At the front of the list, the new card becomes the team's default.
  if (intent.savesCard) books.cards.unshift(intent.card)
  payInvoice(books, booked, intent.card)
  // The limits are read from the subscription, so they can be granted only after `payInvoice` has
  // written it.
  if (booked.purchase.kind !== 'wallet_topup') grantPlan(team, books)
}

/** Prepares a new order for the plan: books what is paid already, and cancels what was left unpaid. */
export function closeEarlierPlanPayments(payer: Payer) {
  for (const intent of payer.books.intents) {
    const kind = findInvoice(payer.books, intent.invoiceId)?.purchase.kind
    // Top-ups, and intents without a known invoice, are left as they are, since a new plan order
    // doesn't affect them.
    if (!kind || kind === 'wallet_topup') continue
    // Settling comes first, so money that the provider already has is booked. Only an intent that
    // still waits for the payer is cancelled.
    settle(payer, intent)
    if (intent.status === 'REQUIRES_ACTION') intent.status = 'CANCELLED'
  }
}

/**
 * The intent is opened before the card is looked at, so a declined charge leaves a record as well.
 */
export function chargeSavedCard(payer: Payer, { invoice }: BookedInvoice, card: Card): Intent {
  const { books } = payer
  const intent = openIntent(books, {
    channel: card.channel,
    invoiceId: invoice.invoice_id,
    isSetup: false,
    savesCard: false,
  })
  // With nothing due, the two special cards pass like others. An expired card fails even then.
  const isFree = invoice.amount_due === 0
  if (isExpired(card) || (card.last4 === EMPTY_CARD && !isFree)) {
    intent.status = 'FAILED'
    intent.failureCode = isExpired(card) ? 'expired_card' : 'insufficient_funds'
  } else if (card.last4 === VERIFIED_CARD && !isFree) {
    // The status stays REQUIRES_ACTION, and the card is remembered for the charge that follows the
    // verification.
    intent.card = card
  } else {
    capture(books, intent, card)
    settle(payer, intent)
  }
  return intent
}

/** Answers `paidStatus` when the invoice is paid at once, and otherwise with the step that the payer has to take. */
export function collect(
  payer: Payer,
  booked: BookedInvoice,
  choice: Choice,
  paidStatus: string,
): CheckoutResult {
  const { books } = payer
  const { invoice_id, amount_due } = booked.invoice
  if (choice.payment_instrument_id) {
    const intent = chargeSavedCard(payer, booked, savedCard(books, choice.payment_instrument_id))
    // A decline becomes a 402 whose code carries the reason, such as
    // PAYMENT_DECLINED__INSUFFICIENT_FUNDS. The invoice stays unpaid.
    if (intent.status === 'FAILED')
      throw new Failure(402, `PAYMENT_DECLINED__${intent.failureCode?.toUpperCase()}`)
    const ids = { intent_id: intent.id, invoice_id }
    if (intent.status === 'SUCCEEDED') return { status: paidStatus, ...ids }
    return { status: 'REQUIRES_ACTION', ...ids, checkout: descriptorOf(payer, intent) }
  }
  // With nothing due, as after a discount of 10000 basis points, there is no payment to make, and
  // the intent is a set-up that saves a card. A plan's card is kept, while the card for a top-up
  // is not.
  const intent = openIntent(books, {
    channel: channelOf(choice.provider_code).code,
    invoiceId: invoice_id,
    isSetup: amount_due === 0,
    savesCard: booked.purchase.kind !== 'wallet_topup',
  })
  const step = { invoice_id, checkout: descriptorOf(payer, intent) }
  // A set-up returns the intent's id as `mandate_id`, and a payment returns it as `intent_id`.
  return intent.isSetup
    ? { status: 'REQUIRES_SETUP', mandate_id: intent.id, ...step }
    : { status: 'REQUIRES_PAYMENT', intent_id: intent.id, ...step }
}
