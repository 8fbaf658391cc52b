/*
 * Checks the texts and buttons of the plan cards, and the step that follows when one is chosen,
 * against the real rules and the real translations. A small set of cards is shared by most cases,
 * and each case varies the team's situation around it. The labels are compared as one string in
 * card order, so a change in wording, order or availability shows up in the same place.
 */
import { describe, expect, it } from 'vitest'
import type { StorefrontCard, Subscription } from '@/composables/api/billing/billing-types'
import { i18n, i18nReady } from '@/i18n'
import { describePlanCards, type PlanGridInput } from './plan-card-rules'
import { dialogFor, situationOf, stepFor } from './plan-selection'

// The expectations are finished texts, so the messages have to be loaded before any case runs.
await i18nReady

/**
 * The code doubles as the plan id. `more` is spread last, so a case can replace any default, even
 * with undefined, as the contact card does with its price.
 */
const offer = (code: string, more: StorefrontCard = {}): StorefrontCard => ({
  code,
  target_plan_id: code,
  period_iso8601: 'P1M',
  price_cents: 2000,
  cta_kind: 'STOREFRONT_CTA_KIND_SUBSCRIBE',
  ...more,
})
/**
 * A scheduled date is enough to mark a card as the target of a change. Whether that change can be
 * undone depends on the grid's flags.
 */
const SCHEDULED = { scheduled_at: '2025-06-01T12:00:00Z' }
const free = offer('free', { is_default_plan: true, price_cents: 0, state: 'STOREFRONT_CARD_STATE_INCLUDED' })
const current = offer('go', { state: 'STOREFRONT_CARD_STATE_CURRENT' })
const higher = offer('pro', { change_timing: 'STOREFRONT_CHANGE_TIMING_IMMEDIATE' })
const contact = offer('custom', { cta_kind: 'STOREFRONT_CTA_KIND_CONTACT', price_cents: undefined })
const link = offer('partner', { cta_kind: 'STOREFRONT_CTA_KIND_EXTERNAL', cta_url: 'https://partner.test' })

const subscription = (more: Partial<Subscription> = {}): Subscription => ({
  subscription_id: 's',
  driver: 'SUBSCRIPTION_DRIVER_PLATFORM_BILLING',
  status: 'SUBSCRIPTION_STATUS_ACTIVE',
  ...more,
})
const pastDue = subscription({ status: 'SUBSCRIPTION_STATUS_PAST_DUE' })
const grant = subscription({
  driver: 'SUBSCRIPTION_DRIVER_PLATFORM_FIXED_TERM',
  origin: 'SUBSCRIPTION_ORIGIN_GRANT',
})

/**
 * Uses the same cards for the storefront and the visible entries, and sets the period fallback for
 * all of them or none.
 */
function looks(cards: StorefrontCard[], grid: PlanGridInput = {}, crossPeriodFallback = false) {
  const entries = cards.map((card) => ({ card, crossPeriodFallback }))
  return describePlanCards({ cards, entries }, grid, i18n.global.t).map(({ look }) => look)
}
/** A disabled action stands in brackets. */
const actions = (...input: Parameters<typeof looks>) =>
  looks(...input)
    .map(({ ctaLabel, ctaDisabled }) => (ctaDisabled ? `[${ctaLabel}]` : ctaLabel))
    .join(', ')

describe('the cards', () => {
  // The five labels follow the order free, current, higher, contact, link. The link stays open in
  // every situation but "busy", while the contact card stays disabled throughout.
  it.each<[string, PlanGridInput, string]>([
    ['paying', { platformManaged: true }, 'Downgrade, [Current plan], Upgrade, [Contact us], Contact us'],
    [
      'not renewing',
      { platformManaged: true, cancelAtPeriodEnd: true },
      'Downgrade, Resume renewal, Upgrade, [Contact us], Contact us',
    ],
    [
      'past due',
      { pastDueSubscription: pastDue },
      'Cancel subscription, Pay now to restore, Subscribe, [Contact us], Contact us',
    ],
    [
      'granted',
      { fixedTermSubscription: grant },
      '[Coming soon], Enable auto-renewal, Subscribe, [Contact us], Contact us',
    ],
    [
      'blocked',
      { planActionsBlocked: true },
      '[Coming soon], [Current plan], [Subscribe], [Contact us], Contact us',
    ],
    [
      'a member',
      { platformManaged: true, canManageBilling: false },
      '[Downgrade], [Current plan], [Upgrade], [Contact us], Contact us',
    ],
    [
      'busy',
      { platformManaged: true, busy: true },
      '[Downgrade], [Current plan], [Upgrade], [Contact us], [Contact us]',
    ],
    [
      'a new team',
      { mode: 'select', platformManaged: true },
      'Select, [Current plan], [Coming soon], [Contact us], Contact us',
    ],
  ])('offer the right actions when %s', (_name, grid, expected) => {
    expect(actions([free, current, higher, contact, link], grid)).toBe(expected)
  })

  it('undo only the schedule that the subscription has', () => {
    // Both cards carry a scheduled date, so only the flag of the subscription tells which one can
    // be undone.
    const cards = [{ ...free, ...SCHEDULED }, offer('lite', SCHEDULED)]
    expect(actions(cards, { platformManaged: true, hasScheduledChange: true })).toBe(
      '[Scheduled], Undo scheduled change',
    )
    // A pending cancellation leads to the free plan, so here the free card becomes active, and its
    // label speaks of resuming instead of undoing.
    expect(actions(cards, { platformManaged: true, cancelAtPeriodEnd: true })).toBe(
      'Resume renewal, [Scheduled]',
    )
  })

  it('sell nothing of another period, and open no unsafe link', () => {
    expect(actions([higher, current], {}, true)).toBe('[Monthly billing only], [Current plan]')
    // The address is no https link, so the card loses its external status, and with it the
    // "Contact us" label and its action.
    expect(actions([{ ...link, cta_url: 'javascript:void 0' }])).toBe('[Coming soon]')
  })

  it.each([
    ['USD', '1999', /^\D*19\D99\D*$/],
    ['JPY', '2980', /^\D*2\D?980\D*$/],
    ['KWD', '30755', /^\D*30\D755\D*$/],
    ['points', '150', /^1\D50 points$/],
  ])('show a price in %s to the last unit', (currency_code, price_cents, price) => {
    // The patterns leave the symbol and the separators open, because the format follows the locale
    // of the machine. They do pin the digits: two decimals for USD, none for JPY and three for
    // KWD.
    expect(looks([offer('go', { currency_code, price_cents })])[0]?.price).toMatch(price)
  })

  it('keep a line for a note on every card once one has it', () => {
    // Twelve months at 2000 come to 24,000, so paying 20,000 a year saves 4000 in minor units,
    // shown as 40. The monthly card gets an empty note beside it.
    const yearly = offer('go', { period_iso8601: 'P1Y', price_cents: 20_000 })
    expect(looks([offer('go'), yearly]).map(({ priceNote }) => priceNote)).toEqual([
      '',
      expect.stringMatching(/^Save \D*40\b/),
    ])
    // On its own, the monthly card has nothing to save against, so no line is kept and the note is
    // undefined, not empty.
    expect(looks([offer('go')])[0]?.priceNote).toBeUndefined()
  })
})

describe('a chosen card', () => {
  const ENDING = { renewal_mode: 'RENEWAL_MODE_EXPIRE_AT_PERIOD_END' }
  // The steps stand in the order free, current, higher, contact; undefined means that choosing the
  // card leads nowhere. An upgrade that is still being paid stops all four, so no second change
  // can start on top of it.
  it.each<[string, Subscription[], (string | undefined)[]]>([
    ['no plan', [], [undefined, undefined, 'checkout', undefined]],
    ['a paid plan', [subscription()], ['cancel', undefined, 'change', undefined]],
    ['a plan that ends', [subscription(ENDING)], ['cancel', 'cancel', 'change', undefined]],
    [
      'a legacy plan that ends',
      [subscription({ ...ENDING, driver: 'SUBSCRIPTION_DRIVER_STRIPE' })],
      ['setup', 'setup', 'change', undefined],
    ],
    ['an overdue plan', [pastDue], ['cancel', 'past-due', 'checkout', undefined]],
    ['a granted plan', [grant], [undefined, 'checkout', 'checkout', undefined]],
    [
      'an upgrade being paid',
      [subscription({ active_upgrade_invoice_id: 'i' })],
      [undefined, undefined, undefined, undefined],
    ],
  ])('leads on from %s', (_name, subscriptions, steps) => {
    expect([free, current, higher, contact].map((card) => stepFor(card, situationOf(subscriptions)))).toEqual(
      steps,
    )
  })

  it('undoes a scheduled change on a click, but never for a link', () => {
    // An empty `pending_change` will do: its presence makes the change undoable, not its content.
    const situation = situationOf([subscription({ pending_change: {} })])
    expect(stepFor(offer('lite', SCHEDULED), situation)).toBe('undo-change')
    // The same card and situation yield a step but no dialog, so code that relies on `dialogFor`
    // can't undo the change by merely opening the page.
    expect(dialogFor(offer('lite', SCHEDULED), situation)).toBeUndefined()
  })
})
