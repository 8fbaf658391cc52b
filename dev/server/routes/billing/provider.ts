/** Plays the payment providers, for the kit in `dev/payment-kit`. A checkout's secret is all that they ask for. */
import { escapeHtml } from '../../../../web/src/utils/escape-html'
import { Failure } from '../../core/failure'
import { html, redirect } from '../../core/reply'
import { controlPlane, get, post, site } from '../../core/route'
import type { State } from '../../core/state'
import { allBooks, newCard } from '../../world/billing'
import { DECLINED_CARDS } from '../../world/billing/catalog'
import { capture, settle } from '../../world/billing/payments'
import { teams } from '../../world/teams'

/** After this time, the provider reports a payment to the server, unless the server has asked before. */
const NOTICE_MS = 2000

/**
 * These routes are open and name no team, so the secret has to lead to the team, its books and the
 * intent. The search goes through all books and skips those whose team no longer exists.
 */
function findCheckout(state: State, secret: unknown) {
  for (const [teamId, books] of allBooks(state)) {
    const intent = books.intents.find((each) => each.secret === secret)
    const team = teams(state).get(teamId)
    if (intent && team) return { team, books, intent }
  }
  throw new Failure(404, 'PAYMENT_INTENT_NOT_FOUND')
}

/** Answers the decline code, or nothing when the card was accepted. */
function presentCard(state: State, secret: unknown, number: string): string | undefined {
  // What is left after taking out the intent is the team and its books, the payer that `settle`
  // needs.
  const { intent, ...payer } = findCheckout(state, secret)
  if (intent.status === 'CANCELLED' || intent.status === 'FAILED') return 'checkout_closed'
  // A checkout that needs no more action counts as accepted, so sending the form again does not
  // capture a second time.
  if (intent.status !== 'REQUIRES_ACTION') return undefined
  const digits = number.replace(/\s/g, '')
  // Spaces are gone by now: `4242 4242 4242 4242` is tested as 16 digits. Only the length is
  // checked, not the check digit.
  if (!/^\d{14,19}$/.test(digits)) return 'invalid_number'
  const last4 = digits.slice(-4)
  // The last four digits alone choose a decline, and it comes before any change to the intent.
  if (DECLINED_CARDS[last4]) return DECLINED_CARDS[last4]
  // A card already on the intent is kept. Otherwise a leading 5 makes a mastercard and any other
  // digit a visa.
  const card = intent.card ?? newCard(last4, digits.startsWith('5') ? 'mastercard' : 'visa', intent.channel)
  // A setup takes no money. The card waits on the intent, whose id becomes its mandate, until the
  // confirm route saves it in the books.
  if (intent.isSetup) {
    intent.card = { ...card, mandateId: intent.id }
    return undefined
  }
  capture(payer.books, intent, card)
  // Capturing happens now and settling only after the delay, so there is a time in which the
  // payment is captured but the notice has not come.
  state.after(NOTICE_MS, () => settle(payer, intent))
  return undefined
}

/**
 * An empty code leaves the alert out. The code is escaped because it is written into markup.
 */
const hostedPage = (declineCode = '') =>
  html(`<!doctype html><meta charset="utf-8"><title>Stand-in payment page</title>
<form method="post" style="display:grid;gap:1rem;max-width:20rem;margin:6rem auto;font:15px system-ui">
<h1 style="font-size:1.25rem">Stand-in payment page</h1>
${declineCode && `<p role="alert">Declined: ${escapeHtml(declineCode)}</p>`}
<label>Card number <input name="card" value="4242 4242 4242 4242" autocomplete="off"></label>
<button>Pay</button>
<button name="cancel" value="yes">Cancel</button>
</form>`)

export default [
  controlPlane(
    post('/stand-in-provider/confirm', { open: true }, (call) => {
      const { secret, card } = call.body<{ secret: string; card?: string }>('secret')
      // Without a card this passes the text `undefined`, which an open checkout declines as
      // `invalid_number`.
      return { decline_code: presentCard(call.state, secret, String(card)) }
    }),
  ),
  site(
    get('/stand-in-provider/pay', { open: true }, ({ state, query }) => {
      // Called for its throw alone: an unknown secret gets a 404 instead of a form.
      findCheckout(state, query.get('secret'))
      return hostedPage()
    }),
    post('/stand-in-provider/pay', { open: true }, ({ state, query, raw }) => {
      const form = new URLSearchParams(raw.toString())
      const isCancelled = form.has('cancel')
      // Cancelling only sends the user back, and the intent stays as it is.
      const declineCode = isCancelled ? '' : presentCard(state, query.get('secret'), form.get('card') ?? '')
      if (declineCode) return hostedPage(declineCode)
      // The redirect may only lead to a page of this server.
      const back = new URL(query.get('success_url') ?? '/', 'http://localhost')
      back.searchParams.set('type', isCancelled ? 'CANCEL_URL' : 'SUCCESS_URL')
      // Only path and query are kept: `/plans?x=1` becomes `/plans?x=1&type=SUCCESS_URL`. Leading
      // slashes shrink to one because a browser reads two as the start of a host name.
      return redirect(back.pathname.replace(/^\/+/, '/') + back.search)
    }),
  ),
]
