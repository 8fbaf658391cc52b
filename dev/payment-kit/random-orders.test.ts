/**
 * A user who wants to pay once clicks in random order over a bad connection, and must be charged at most once.
 * `TAVRO_PAY_SEEDS=1000-3000` plays other orders.
 */
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { formatMoney } from '@/composables/api/billing/billing-formatters'
import type { Storefront, Subscription } from '@/composables/api/billing/billing-types'
import { currentTeamId } from '@/lib/api-client'
import PastDuePayDialog from '@/components/billing/past-due-pay-dialog.vue'
import TopUpDialog from '@/pages/billing/components/top-up-dialog.vue'
import SubscriptionChangeDialog from '@/pages/plans/components/subscription-change-dialog.vue'
import SubscriptionCheckoutDialog from '@/pages/plans/components/subscription-checkout-dialog.vue'
import { balanceOf } from '../server/world/billing/books'
import { click, type Fate, fill, find, openShop, type, wait } from './shop.fixtures'

const [FIRST_SEED = 1, LAST_SEED = 200] = process.env.TAVRO_PAY_SEEDS?.split('-').map(Number) ?? []
const RESTLESS_STEPS = 14
const PAYING_CALL = /\/(topup|checkout|confirm)$|:(change-plan|pay-past-due)$/

// It needs a canvas.
vi.mock('@/components/plan-upgraded-dialog/confetti', () => ({ throwConfetti: () => () => {} }))

const PURCHASES = [
  { name: 'top-up', situation: 'paid', dialog: TopUpDialog },
  { name: 'subscribing', situation: 'free', dialog: SubscriptionCheckoutDialog },
  { name: 'changing plan', situation: 'paid', dialog: SubscriptionChangeDialog },
  { name: 'past due', situation: 'past-due', dialog: PastDuePayDialog },
  { name: 'booking a lower plan', situation: 'changing', dialog: SubscriptionChangeDialog },
] as const

function createDice(seed: number) {
  let state = createHash('sha256').update(String(seed)).digest().readUInt32BE()
  return <Item>(...items: Item[]): Item => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return items[Math.floor((state / 2 ** 32) * items.length)]!
  }
}

beforeEach(() => {
  vi.useFakeTimers({
    now: Date.UTC(2026, 2, 10, 12),
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  })
})
afterEach(() => {
  vi.useRealTimers()
})

const orders = Array.from({ length: LAST_SEED - FIRST_SEED + 1 }, (_, index) => {
  const seed = FIRST_SEED + index
  return { seed, ...PURCHASES[seed % PURCHASES.length]! }
})

it.for(orders)(
  'seed $seed: $name is done once',
  async ({ seed, name, situation, dialog }, { onTestFinished }) => {
    const pick = createDice(seed)
    const currency = pick('USD', 'JPY', 'KWD')
    const shop = await openShop(situation, currency, [pick('4242', '4242', '3155'), '4444', '5454'])
    onTestFinished(shop.close)
    const { own, other, said } = shop
    // The hosted page takes no amount as small as that in dinars.
    const hosted = currency === 'KWD' ? 'stripe' : 'airwallex-hosted'
    const savedCards = own.books.cards.map(({ id }) => `instrument:${id}`)
    const pickMethod = () =>
      pick(...savedCards, 'provider:stripe', 'provider:airwallex', `provider:${hosted}`)
    let method = pickMethod()
    const typedAmount = { USD: '19.99', JPY: '1999', KWD: '1.005' }[currency]
    const balanceBefore = balanceOf(own.books)

    const { cards } = await shop.read<Storefront>('/subscription/storefront')
    const { subscriptions } = await shop.read<{ subscriptions: Subscription[] }>(
      '/subscription/subscriptions',
    )
    const isBooking = name === 'booking a lower plan'
    own.books.subscription &&= { ...own.books.subscription, pendingChange: undefined }
    const card = cards?.find(({ code }) => code === (isBooking ? 'go-monthly' : 'pro-monthly'))
    const timesDone = () =>
      isBooking ? Number(!!own.books.subscription?.pendingChange) : own.books.charges.length
    const celebrate = () => said.push('success')
    const props = {
      'top-up': { currency },
      subscribing: { card, onActivated: celebrate, onConflict: () => said.push('conflict') },
      'changing plan': { card, subscription: subscriptions[0], onUpgraded: celebrate },
      'past due': { subscription: subscriptions[0] },
      'booking a lower plan': { card, subscription: subscriptions[0] },
    }
    shop.show(dialog, props[name])

    let line = 'bad' as 'good' | 'bad' | 'gone'
    shop.line.fateOf = (call): Fate => {
      if (line === 'good') return {}
      if (line === 'gone') return { outcome: 'unsent' }
      // The line breaks when the server has just heard of the payment.
      if (PAYING_CALL.test(call) && pick(true, false)) {
        line = 'gone'
        return { outcome: 'lost' }
      }
      const delayMs = pick(0, 0, 0, 40, 40, 600, 4000, 20_000)
      const isSpared =
        call.startsWith('GET') || call.endsWith('preview') ? pick(true, true, true, false) : pick(true, false)
      return {
        delayMs,
        outcome: isSpared ? undefined : pick<Fate['outcome']>('unsent', 'lost', 'lost', 503, 429),
      }
    }

    const labelsClicked = new Set<string>()
    const view = () => find('[data-tavro-pay-sheet][data-state="open"]')?.dataset.payView

    const lookBack = () => window.dispatchEvent(new Event('focus'))

    /** Pays on the provider's page, which is open beside the window. */
    async function payOutside(url: string, cardNumber: string) {
      if (pick(true, false)) {
        lookBack()
        await wait(pick(0, 700, 5000))
        const outcome = find('[data-outcome]')?.dataset.outcome
        if (outcome === 'confirmed') return readResult(outcome)
        if (pick(true, false)) await shop.router.push('/')
      }
      if (await shop.payOutside(url, cardNumber)) shop.outside.length = 0
      lookBack()
    }

    async function readResult(outcome: string | undefined) {
      if (outcome === 'confirmed') said.push('success')
      else if (outcome === 'still-processing') lookBack()
      else if (outcome !== 'pending') await shop.router.push('/')
    }

    /** Takes the next step of a user who wants to pay. */
    async function goOn(cardNumber: string) {
      const result = find('[data-outcome]')
      // The provider's page stays open when the user turns to the window again.
      const hostedPage = pick(true, true, false) && shop.outside.at(-1)
      if (hostedPage) {
        await payOutside(hostedPage, cardNumber)
      } else if (result) {
        await readResult(result.dataset.outcome)
      } else if (currentTeamId.value !== own.team.id) {
        currentTeamId.value = own.team.id
      } else if (!view()) {
        shop.open.value = true
        await click('[aria-haspopup="dialog"]')
      } else if (view() === 'methods') {
        const [kind, id] = method.split(':')
        find(`[data-${kind === 'provider' ? 'channel-provider' : 'saved-payment-method'}="${id}"]`)?.click()
        await wait()
        if (view() === 'methods') await click('[data-slot="dialog-view-header"] button')
      } else if (view() === 'action') {
        await fill('[data-payment-checkout-mount] input', cardNumber)
        await click('[data-airwallex-container] button, [data-payment-checkout-mount] [type="submit"]')
      } else if (view() === 'review') {
        await payInReview()
      }
      await wait()
    }

    /** Without a word once the line has been back for a while, the user believes that nothing was paid. */
    async function outlastBreak() {
      await wait(1000)
      await closeSheet()
      await wait(25_000)
      line = 'good'
      window.dispatchEvent(new Event('online'))
      await wait(5000)
      // The change may be there, and somebody takes it back.
      if (isBooking) own.books.subscription!.pendingChange = undefined
      method = pickMethod()
      line = 'bad'
    }

    async function payInReview() {
      if (find('[data-retry-methods]')) await click('[data-retry-methods]', 1000)
      const selected = find('[data-selected-method]')?.dataset.selectedMethod
      if (isBooking ? !find('[data-pay-submit]') : selected === undefined) return closeSheet()
      const earlier = find('[data-earlier-payment]')?.textContent ?? ''
      if (earlier.includes('still processing')) return closeSheet().then(lookBack)
      // The sheet calls it safe to repeat the top-up, so the user leaves its card as it is.
      const isMeant = selected === method || (earlier && savedCards.includes(selected!))
      if (!isMeant && !isBooking) {
        const isOffered = !find('[data-pay-review-view] [role="alert"]')
        return isOffered ? click('[data-pay-method-trigger]') : closeSheet()
      }
      const wanted = formatMoney(Number(typedAmount.replace('.', '')), currency)
      const showsAmount = () => name !== 'top-up' || !!find('[data-pay-submit]')?.textContent.includes(wanted)
      // If the button shows another amount, the user types it again.
      if (!showsAmount()) await type('[role="spinbutton"]', typedAmount, () => pick(0, 0, 0, 100, 500))
      if (!showsAmount()) return
      if (find('[data-promo-toggle]') && pick(true, false)) {
        await click('[data-promo-toggle]')
        await fill('#checkout-promo-code', 'HARBOUR25')
        await wait(pick(0, 400))
      }
      for (let clicks = pick(1, 2, 3); clicks > 0; clicks--) {
        const button = find('[data-pay-submit]')
        if (button && !button.disabled) labelsClicked.add(button.textContent)
        button?.click()
        if (pick(true, false)) await wait(pick(0, 60))
      }
    }

    async function closeSheet() {
      await click('[data-slot="dialog-view-header"] > button:last-child')
    }

    const stillMeansToPay = () => said.length === 0

    for (let step = 0; step < RESTLESS_STEPS && stillMeansToPay(); step++) {
      const whim = pick('on', 'on', 'on', 'on', 'on', 'on', 'on', 'close', 'back', 'team', 'method')
      if (whim === 'on') await goOn(pick('4242424242424242', '4242424242424242', '4000000000009995'))
      if (whim === 'close') await closeSheet()
      if (whim === 'back' && view() === 'action') await click('[data-slot="dialog-view-header"] button')
      if (line === 'gone') await outlastBreak()
      // A top-up by another method is a further one.
      if (whim === 'method' && (name !== 'top-up' || labelsClicked.size === 0)) method = pickMethod()
      if (whim === 'team') currentTeamId.value = other.team.id
      await wait(pick(0, 50, 700, 700, 5000))
      if (said.includes('success')) expect(timesDone(), 'it was said to be done').toBe(1)
    }

    // The connection recovers, and a user without a result goes on.
    line = 'good'
    await wait(60_000)
    for (let step = 0; step < 20 && stillMeansToPay(); step++) {
      await goOn('4242424242424242')
      await wait(20_000)
    }

    const { charges } = own.books
    expect(other.books.charges).toEqual([])
    expect(charges.length).toBeLessThanOrEqual(isBooking ? 0 : 1)
    // For a user who never read "still processing", it must be done.
    if (!said.includes('info')) expect(timesDone(), document.body.textContent).toBe(1)
    expect(said.filter((word) => word === 'success').length).toBeLessThanOrEqual(1)

    const [charge] = charges
    if (!charge) return
    const amount = formatMoney(charge.amount, currency)
    const hadNoAmount = name === 'past due' && [...labelsClicked].some((label) => label.trim() === 'Pay now')
    if (!hadNoAmount) expect([...labelsClicked].join()).toContain(amount)
    if (name === 'top-up') {
      expect(charge.amount).toBe(Number(typedAmount.replace('.', '')))
      expect(balanceOf(own.books)).toBe(balanceBefore + charge.amount)
    } else {
      expect(own.books.subscription).toMatchObject({ plan: name === 'past due' ? 'go' : 'pro' })
      expect(own.books.subscription?.pastDue).toBeUndefined()
    }
  },
)
