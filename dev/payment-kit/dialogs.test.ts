/** The paths through the payment dialogs that `random-orders.test.ts` doesn't take. */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { reactive } from 'vue'
import type { Storefront, Subscription } from '@/composables/api/billing/billing-types'
import { currentTeamId } from '@/lib/api-client'
import CheckoutReturn from '@/pages/billing/checkout-return/index.vue'
import PastDuePayDialog from '@/components/billing/past-due-pay-dialog.vue'
import PaymentMethodSetupDialog from '@/components/billing/payment-method-setup-dialog.vue'
import SubscriptionCancelDialog from '@/components/billing/subscription-cancel-dialog.vue'
import TopUpDialog from '@/pages/billing/components/top-up-dialog.vue'
import SubscriptionChangeDialog from '@/pages/plans/components/subscription-change-dialog.vue'
import SubscriptionCheckoutDialog from '@/pages/plans/components/subscription-checkout-dialog.vue'
import type { Situation } from '../server/world/billing'
import { draftInvoice } from '../server/world/billing/books'
import { openIntent } from '../server/world/billing/payments'
import { click, fill, find, openShop, wait } from './shop.fixtures'

// Months count from 0, so the clock starts at noon on 10 March 2026 (UTC). Only the listed
// functions are faked; promises and animation frames still run as usual. Dates in the tests below,
// such as the end of a period, relate to this day.
beforeEach(() => {
  vi.useFakeTimers({
    now: Date.UTC(2026, 2, 10, 12),
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  })
})
afterEach(() => {
  vi.useRealTimers()
})

/**
 * Opens a shop in the given situation and reads the card and the subscription as the server tells
 * them, before the dialog is set to open. `card` is undefined if no plan has the code, and
 * `subscription` if the team has none. Closing is registered at once, so it also happens when a
 * later step throws.
 */
async function shopIn(situation: Situation, cardCode = 'go-monthly') {
  const shop = await openShop(situation, 'USD')
  onTestFinished(shop.close)
  const { cards } = await shop.read<Storefront>('/subscription/storefront')
  const { subscriptions } = await shop.read<{ subscriptions: Subscription[] }>('/subscription/subscriptions')
  shop.open.value = true
  return {
    ...shop,
    books: shop.own.books,
    card: cards?.find(({ code }) => code === cardCode),
    subscription: subscriptions[0],
  }
}

/**
 * Works only once the payment form is mounted, so a test has to press the dialog's own button
 * first.
 */
async function enterCard(number: string) {
  await fill('[data-payment-checkout-mount] input', number)
  await click('[data-payment-checkout-mount] [type="submit"]', 5000)
}

it('saves a card and activates when a code leaves nothing to pay, though the confirmation is lost once', async () => {
  const { show, card, books, line } = await shopIn('free')
  const onActivated = vi.fn()
  show(SubscriptionCheckoutDialog, { card, onActivated })
  await wait(100)
  await click('[data-promo-toggle]')
  await fill('#checkout-promo-code', 'FIRSTMONTH')
  expect(find('[data-pay-submit]')?.disabled, 'the shown price is not yet that of the code').toBe(true)
  await wait(500)
  expect(find('[data-pay-submit]')?.textContent).toContain('Save payment method & activate')
  await click('[data-pay-submit]', 100)
  // Only the first call to a set-up session after this point loses its answer; the counter lets
  // the second and later ones through. The fate is set after the dialog's button was pressed, so
  // that what this press calls for isn't hit.
  let confirmations = 0
  line.fateOf = (call) =>
    call.includes('setup-sessions') && confirmations++ === 0 ? { outcome: 'lost' } : {}
  await enterCard('4242424242424242')
  expect(onActivated).toHaveBeenCalledOnce()
  expect(books).toMatchObject({
    subscription: { plan: 'go' },
    cards: [{ last4: '4242' }],
    charges: [{ amount: 0 }],
  })
})

it('says nothing of a set-up that a new order has closed', async () => {
  const { show, card, own, said } = await shopIn('free')
  const order = { flow: 'subscription', teamId: own.team.id }
  // A set-up for the same order, left in the `away` state. It has to be stored before the dialog
  // is shown and before the new order is placed, which is what closes it.
  const earlier = { order, mandateId: 'm', key: 'k', userId: '', state: 'away', at: Date.now() }
  localStorage.setItem('tavro.billing.payments', JSON.stringify([earlier]))
  show(SubscriptionCheckoutDialog, { card })
  await wait(100)
  await click('[data-pay-submit]', 100)
  // Coming back to the window makes the program look at payments that are still open. The closed
  // set-up must not turn up among them, so nothing may be said.
  window.dispatchEvent(new Event('focus'))
  await wait(1000)
  expect(said).toEqual([])
})

it('sends no order when the team changes while the quota is read', async () => {
  const { show, card, books, line, other } = await shopIn('free')
  show(SubscriptionCheckoutDialog, { card })
  await wait(100)
  // Every answer now takes a second, but the click waits only 100 ms. The team therefore changes
  // while the first answer is still due.
  line.fateOf = () => ({ delayMs: 1000 })
  await click('[data-pay-submit]', 100)
  currentTeamId.value = other.team.id
  await wait(10_000)
  // Both teams' books are checked, since an order could go wrong either way: to the team that was
  // left or to the one just chosen.
  expect([...books.invoices, ...other.books.invoices]).toEqual([])
})

it('schedules a lower plan without a payment method', async () => {
  const { show, card, subscription, books, said } = await shopIn('changing', 'go-yearly')
  show(SubscriptionChangeDialog, { card, subscription })
  await wait(100)
  expect(find('[data-selected-method]')).toBeNull()
  await click('[data-pay-submit]', 100)
  // The plan stays `pro` and the change only waits in `pendingChange`, which is why neither a
  // method nor a charge is needed.
  expect(books).toMatchObject({
    subscription: { plan: 'pro', pendingChange: { interval: 'P1Y' } },
    charges: [],
  })
  expect(said).toEqual(['success'])
})

it('charges nothing on a quote that has gone stale, and shows the new one', async () => {
  const { show, card, subscription, books, said } = await shopIn('paid', 'pro-monthly')
  show(SubscriptionChangeDialog, { card, subscription })
  await wait(100)
  // Moves the end of the paid period to the present after the dialog has shown its quote, so the
  // amount on the button no longer holds. The server has to refuse it, and the button then shows
  // the new amount.
  books.subscription!.periodEnd = new Date().toISOString()
  await click('[data-pay-submit]', 100)
  expect([books.charges, said]).toEqual([[], ['error']])
  expect(find('[data-pay-submit]')?.textContent).toContain('100.00')
})

it('tells that the card was declined for a change of plan that the server was still working on', async () => {
  const { show, card, subscription, said } = await shopIn('paid', 'pro-monthly')
  show(SubscriptionChangeDialog, { card, subscription })
  await wait(100)
  // Kept before the stub takes its place, since calling the global `fetch` from inside the stub
  // would call the stub again without end.
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    // The order is first reported as being worked on, and only the later question about its intent
    // brings the failure. That is why `said` has to hold `info` before `error`.
    if (url.endsWith(':change-plan')) return Response.json({ status: 'PROCESSING', intent_id: 'i' })
    if (url.endsWith('/intents/i'))
      return Response.json({ intent: { status: 'PAYMENT_INTENT_STATUS_FAILED' } })
    return fetch(url, init)
  })
  await click('[data-pay-submit]', 20_000)
  expect(said).toEqual(['info', 'error'])
})

it('gives up credit that an upgrade cannot use only after the payer has agreed', async () => {
  const { show, card, subscription, books } = await shopIn('paid', 'pro-monthly')
  // Turns the subscription into a yearly one with almost a year left, paid with 200.00 (amounts
  // are in cents). That is more than a month of the new plan costs, so the charge is 0 and part of
  // the credit would be lost. The button stays disabled until the checkbox accepts this.
  Object.assign(books.subscription!, { interval: 'P1Y', periodEnd: '2027-03-01T00:00:00Z' })
  books.invoices[0]!.invoice.total_amount = 20_000
  show(SubscriptionChangeDialog, { card, subscription })
  await wait(100)
  expect(find('[data-pay-submit]')?.disabled).toBe(true)
  await click('[role="checkbox"]')
  await click('[data-pay-submit]', 1000)
  expect(books).toMatchObject({ subscription: { plan: 'pro' }, charges: [{ amount: 0 }] })
})

it('asks for no further quote once the plan has changed', async () => {
  const { show, card, subscription, books, line } = await shopIn('paid', 'pro-monthly')
  show(SubscriptionChangeDialog, { card, subscription })
  await wait(100)
  const calls: string[] = []
  // Set after the first quote has arrived, so the list holds only calls made from the order
  // onwards. The 40 ms for each answer leave gaps in which a needless `:preview` could slip in.
  line.fateOf = (call) => {
    calls.push(call)
    return { delayMs: 40 }
  }
  await click('[data-pay-submit]', 10_000)
  expect(books.subscription?.plan).toBe('pro')
  expect(calls.filter((call) => call.endsWith(':preview'))).toEqual([])
})

// `charged` lists all charges in cents, the one with the lost answer included. Repeating the same
// amount by the same card must not add to it, even after a refusal. Another amount or card is a
// new payment: 20 and then 25 give [2000, 2500].
it.for([
  { next: 'is repeated', typed: '20', charged: [2000] },
  { next: 'is repeated after a refused session', typed: '20', refusal: 401, charged: [2000] },
  { next: 'gets another amount', typed: '25', charged: [2000, 2500] },
  { next: 'gets another card', typed: '20', switches: true, charged: [2000, 2000] },
])('charges what was meant when a top-up has lost its answer, and hours later $next', async (road) => {
  const { show, books, line, said } = await shopIn('paid')
  show(TopUpDialog, {})
  await click('[aria-haspopup="dialog"]', 100)
  await fill('[role="spinbutton"]', '20')
  // A lost answer doesn't mean a lost order: the server books the charge and only the reply goes
  // missing. The sheet can't know this, hence its "may have been charged".
  line.fateOf = (call) => (call.endsWith('/topup') ? { outcome: 'lost' } : {})
  await click('[data-pay-submit]', 3 * 3600_000)
  expect(find('[data-earlier-payment]')?.textContent).toContain('$20.00 may have been charged')

  if (road.refusal) {
    // The refused attempt comes between the lost one and the repetition. It must not make the
    // sheet forget the earlier payment, or the next press would charge a second 20.
    line.fateOf = (call) => (call.endsWith('/topup') ? { outcome: road.refusal } : {})
    await click('[data-pay-submit]', 100)
  }
  line.fateOf = () => ({})
  await fill('[role="spinbutton"]', road.typed)
  if (road.switches) {
    await click('[data-pay-method-trigger]')
    await click('[data-usable-instrument][aria-checked="false"]')
    expect(find('[data-selected-method]')?.textContent).toContain('4444')
  }
  await click('[data-pay-submit]', 1000)
  // One `success` in every row: neither the lost answer nor the refusal may be told as a result of
  // its own.
  expect([books.charges.map(({ amount }) => amount), said]).toEqual([road.charged, ['success']])
})

// The last press always asks for 20 again, and `charged` must not grow by it. In the second row 20
// and 25 are both booked with lost answers, so the final 20 has to be matched with the first of
// them, not with the latest. In the third row it is matched with the second card's payment.
it.for([
  { when: 'in a sheet that was closed meanwhile', lost: ['20'], closes: true, charged: [2000] },
  { when: 'after another amount has lost its answer too', lost: ['20', '25'], charged: [2000, 2500] },
  {
    when: 'when it was the second one, by another card',
    lost: ['25', '20'],
    switches: true,
    closes: true,
    charged: [2500, 2000],
  },
])('charges a top-up once as long as its sheet calls a repetition safe: $when', async (road) => {
  const { show, books, line } = await shopIn('paid')
  show(TopUpDialog, {})
  await click('[aria-haspopup="dialog"]', 100)
  line.fateOf = (call) => (call.endsWith('/topup') ? { outcome: 'lost' } : {})
  for (const amount of road.lost) {
    // Switches the card once, before the second amount. The comparison with the first entry works
    // because the two amounts differ.
    if (road.switches && amount !== road.lost[0]) {
      await click('[data-pay-method-trigger]')
      await click('[data-usable-instrument][aria-checked="false"]')
    }
    await fill('[role="spinbutton"]', amount)
    await click('[data-pay-submit]', 10 * 60_000)
  }
  line.fateOf = () => ({})
  if (road.closes) {
    await click('[data-slot="dialog-view-header"] > button:last-child', 1000)
    // Proves that the sheet is really gone. What the reopened one knows of the earlier payment
    // must then come from outside it.
    expect(find('[role="spinbutton"]')).toBeNull()
    await click('[aria-haspopup="dialog"]', 100)
  }
  // With the ten minutes after each lost answer, 20 minutes have passed since the first order in
  // the first row and 30 in the others.
  await wait(10 * 60_000)
  await fill('[role="spinbutton"]', '20')
  // This notice is the promise under test: while it stands, pressing again must lead to the same
  // payment.
  expect(find('[data-earlier-payment]')?.textContent).toContain('$20.00 may have been charged')
  await click('[data-pay-submit]', 1000)
  expect(books.charges.map(({ amount }) => amount)).toEqual(road.charged)
})

/**
 * Starts from a closed sheet and ends after the order was placed. For a hosted channel the payer
 * is then on an outside page; for the others the card form is in the sheet.
 */
async function topUpBy(channel: string) {
  await click('[aria-haspopup="dialog"]', 100)
  await fill('[role="spinbutton"]', '20')
  await click('[data-pay-method-trigger]')
  await click(`[data-channel-provider="${channel}"]`, 1000)
  await click('[data-pay-submit]', 3000)
}

/** Looks back at the window too early, and leaves the page with the result. */
async function lookBackEarly({ router, outside }: Awaited<ReturnType<typeof shopIn>>) {
  // Nothing has been paid yet, so the look back finds an unfinished payment and shows the result
  // page. Leaving that page matters, since callers go on to open the sheet again. The address
  // returned is that of the latest outside page.
  window.dispatchEvent(new Event('focus'))
  await wait(1000)
  expect(find('[data-outcome]')?.dataset.outcome).toBe('action-incomplete')
  await router.push('/')
  await wait(15_000)
  return outside.at(-1)!
}

it('leads the same top-up back to its page after an early look back, and tells once that it is paid', async () => {
  const shop = await shopIn('paid')
  shop.show(TopUpDialog, {})
  await topUpBy('airwallex-hosted')
  const page = await lookBackEarly(shop)
  await topUpBy('airwallex-hosted')
  // The same address twice means that the second order continued the first payment. A new address
  // would leave two pages open, and both could be paid.
  expect(await lookBackEarly(shop)).toBe(page)

  await click('[aria-haspopup="dialog"]', 1000)
  // An unfinished payment outside isn't one that may have been charged, so the sheet opens empty
  // and without the notice.
  expect([find('[data-earlier-payment]'), find('[role="spinbutton"]')?.value]).toEqual([null, ''])
  await shop.payOutside(page, '4242424242424242')
  // The first look finds the payment and tells of it; the second must find nothing left to tell.
  for (let look = 1; look <= 2; look++) {
    window.dispatchEvent(new Event('focus'))
    await wait(5000)
  }
  expect(shop.said).toEqual(['success'])
  expect(shop.books.charges).toHaveLength(1)
})

it('takes a top-up that was paid on its page meanwhile for the answer to the same one', async () => {
  const shop = await shopIn('paid')
  shop.show(TopUpDialog, {})
  await topUpBy('airwallex-hosted')
  const page = await lookBackEarly(shop)
  // Here the page is paid before the order is repeated. The repetition has to be answered with
  // that payment, so no second page opens and `outside` keeps one entry.
  await shop.payOutside(page, '4242424242424242')
  await topUpBy('airwallex-hosted')
  expect([shop.said, shop.books.charges.length, shop.outside.length]).toEqual([['success'], 1, 1])
})

it('tells of a plan that is paid on its page after an early look back', async () => {
  const shop = await shopIn('free')
  shop.show(SubscriptionCheckoutDialog, { card: shop.card })
  await wait(100)
  await click('[data-pay-method-trigger]')
  await click('[data-channel-provider="airwallex-hosted"]', 1000)
  await click('[data-pay-submit]', 1000)
  const page = await lookBackEarly(shop)
  // Reopening the dialog must not disturb the payment that still waits on its page, nor warn of
  // it.
  shop.open.value = true
  await wait(1000)
  expect(find('[data-earlier-payment]')).toBeNull()
  await shop.payOutside(page, '4242424242424242')
  window.dispatchEvent(new Event('focus'))
  await wait(5000)
  expect(shop.said).toEqual(['success'])
})

it.for([
  { channel: 'stripe', button: '[data-payment-checkout-mount] [type="submit"]' },
  { channel: 'airwallex', button: '[data-airwallex-container] button' },
])('tells of a top-up whose $channel form was closed while it sent the card', async (road) => {
  const { show, books, line, said } = await shopIn('paid')
  show(TopUpDialog, {})
  await topUpBy(road.channel)
  // Only the reply to the card form is held back, for a minute. The form is closed 100 ms after
  // the button is pressed, and the wait after closing outlasts the delay, so the reply finds no
  // form to report to.
  line.fateOf = (call) => (call.endsWith('/confirm') ? { delayMs: 60_000 } : {})
  await click(road.button, 100)
  await click('[data-slot="dialog-view-header"] > button:last-child', 60_000)
  window.dispatchEvent(new Event('focus'))
  await wait(5000)
  // An `info` on the way is allowed and not counted. What matters is a single `success` and a
  // single charge.
  expect([said.filter((word) => word !== 'info'), books.charges.length]).toEqual([['success'], 1])
})

it('tells once of a top-up whose payer looks back at the window while the form sends the card', async () => {
  const { show, books, line, said } = await shopIn('paid')
  show(TopUpDialog, {})
  await topUpBy('stripe')
  // The charge is booked at once and only the answer takes 10 s. At 7 s the look back can already
  // find the payment, and 3 s later the form hears of it too. Both lead to the same message, which
  // may appear only once.
  line.fateOf = (call) => (call.endsWith('/confirm') ? { delayMs: 10_000 } : {})
  await click('[data-payment-checkout-mount] [type="submit"]', 7000)
  expect(books.charges).toHaveLength(1)
  window.dispatchEvent(new Event('focus'))
  await wait(20_000)
  expect(said).toEqual(['success'])
})

it('closes the cancel dialog without a word when somebody else replaces the subscription', async () => {
  const { show, subscription, said, open } = await shopIn('past-due')
  // Reactive, so that the replacement below reaches the dialog that is already mounted.
  const props = reactive({ subscription })
  show(SubscriptionCancelDialog, props)
  await wait(100)
  props.subscription = { subscription_id: 'another', status: 'SUBSCRIPTION_STATUS_ACTIVE' }
  await wait(100)
  expect([open.value, said]).toEqual([false, []])
})

// The two failures have different ways out: a button that reads the methods again, or closing the
// sheet and opening it anew.
it.for([
  { failed: '/finance/payment-methods', wayOn: '[data-retry-methods]' },
  { failed: '/finance/payment/options', wayOn: '[data-slot="dialog-view-header"] > button:last-child' },
])(
  'goes on after $failed could not be read, and charges nothing else meanwhile',
  async ({ failed, wayOn }) => {
    const { show, books, line } = await shopIn('paid')
    show(TopUpDialog, {})
    line.fateOf = (call) => (call.endsWith(failed) ? { outcome: 429 } : {})
    await click('[aria-haspopup="dialog"]', 1000)
    expect(find('[data-pay-submit]')?.disabled).toBe(true)

    line.fateOf = () => ({})
    await click(wayOn, 1000)
    // After a retry the sheet is still open, and a click on its trigger isn't needed; after
    // closing it is.
    if (!find('[data-tavro-pay-sheet]')) await click('[aria-haspopup="dialog"]', 1000)
    await fill('[role="spinbutton"]', '20')
    await wait(1000)
    await click('[data-pay-submit]', 1000)
    expect(books.charges).toMatchObject([{ amount: 2000 }])
  },
)

it('does not call an overdue invoice paid on an answer that does not say so', async () => {
  const { show, subscription, said } = await shopIn('past-due')
  show(PastDuePayDialog, { subscription })
  await wait(100)
  const { fetch } = globalThis
  // The answer arrives without an error but asks for another step. Taking any answer for a payment
  // would say `success` here.
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) =>
    url.endsWith(':pay-past-due') ? Response.json({ status: 'REQUIRES_ACTION' }) : fetch(url, init),
  )
  await click('[data-pay-submit]', 20_000)
  expect(said).toEqual(['info'])
})

// Each row gives the last four digits, the words said and the number of charges. The card ending
// in 0341 can be saved but not charged, so it is in the books although the invoice stays unpaid.
it.for([
  ['4242', ['success'], 1],
  ['3155', ['success'], 1],
  ['0341', ['error'], 0],
] as const)('saves the card %s and pays the overdue invoice with it', async ([last4, words, charges]) => {
  const { show, subscription, books, said, open } = await shopIn('past-due')
  show(PaymentMethodSetupDialog, { pastDueSubscription: subscription })
  await wait(100)
  await click('[role="checkbox"]')
  expect(find('[data-setup-submit]')?.textContent).toContain('20.00')
  await click('[data-setup-submit]', 100)
  await enterCard(`400000000000${last4}`)
  // This card isn't taken at the first attempt, so the form has to be sent a second time.
  if (last4 === '3155') await enterCard(`400000000000${last4}`)
  expect([said, books.charges.length, books.cards[0]?.last4, open.value]).toEqual([
    words,
    charges,
    last4,
    false,
  ])
})

// The hint is what the address claims, the status what the server says. A claimed success can't
// hide `FAILED`. With `REQUIRES_ACTION` it only changes the text from "was not completed" to
// "still processing", never to "received".
it.for([
  ['PROCESSING', '', 'Payment received'],
  ['FAILED', '&type=SUCCESS_URL', 'did not go through'],
  ['REQUIRES_ACTION', '', 'was not completed'],
  ['REQUIRES_ACTION', '&redirect_status=succeeded', 'still processing'],
] as const)('believes the server on a return: %s with "%s"', async ([status, hint, text]) => {
  const { show, books, router } = await shopIn('paid')
  const { invoice } = draftInvoice(books, { kind: 'wallet_topup' }, { subtotal: 500 })
  const intent = openIntent(books, {
    channel: 'stripe',
    invoiceId: invoice.invoice_id,
    isSetup: false,
    savesCard: false,
  })
  Object.assign(intent, { status, card: books.cards[0] })
  await router.push(
    `/settings/billing/return?flow=topup&intent_id=${intent.id}&payment_intent_client_secret=s${hint}`,
  )
  show(CheckoutReturn, {})
  // Outlasts the half minute for which the page keeps asking about an undecided payment, so the
  // text is the final one.
  await wait(35_000)
  expect(document.body.textContent).toContain(text)
  // The provider's secret comes in the address and has to be gone from it afterwards, or it would
  // stay in the history.
  expect(router.currentRoute.value.fullPath).not.toContain('secret')
})

it.for([
  { named: 'a payment', query: 'flow=topup&intent_id=i', refusal: 404 },
  { named: 'an invoice alone', query: 'flow=subscription&subscription_invoice_id=i', refusal: 503 },
])('asks about $named for half a minute before it says that the server did not tell', async (back) => {
  const { show, line, router } = await shopIn('paid')
  line.fateOf = () => ({ outcome: back.refusal })
  await router.push(`/settings/billing/return?${back.query}`)
  show(CheckoutReturn, {})
  // One second before the half minute ends the page must still be waiting; at 34 s it must have
  // given up. A 404 is treated like a 503 here, not as a final answer.
  await wait(29_000)
  expect(find('[data-outcome]')?.dataset.outcome).toBe('pending')
  await wait(5000)
  expect(find('[data-outcome]')?.dataset.outcome).toBe('failed')
})

it('calls no payment cancelled that is on its way', async () => {
  const { show, router } = await shopIn('paid')
  // Stubbed only after the shop has opened, because this answer goes to every call and would spoil
  // the reads in `shopIn`.
  vi.stubGlobal('fetch', async () =>
    Response.json({ intent: { status: 'PAYMENT_INTENT_STATUS_PROCESSING' } }),
  )
  await router.push('/settings/billing/return?flow=topup&intent_id=i&type=CANCEL_URL')
  show(CheckoutReturn, {})
  await wait(35_000)
  expect(document.body.textContent).toContain('still processing')
})
