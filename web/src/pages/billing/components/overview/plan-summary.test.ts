/*
 * Checks the discount banner of the plan summary. A shared helper builds a yen subscription with
 * one percentage discount, and each case changes a few fields to see whether amounts, a plain
 * sentence or nothing is shown.
 */
import { expect, it } from 'vitest'
import { formatMoney } from '@/composables/api/billing/billing-formatters'
import type { Subscription } from '@/composables/api/billing/billing-types'
import { i18n, i18nReady } from '@/i18n'
import { planDiscountBanner } from './plan-summary'

// The banner texts are compared in English, so the messages must be ready before a test runs.
await i18nReady
/**
 * 2500 basis points are 25%, so 2980 yen become 2235.
 */
const quarterOff = {
  coupon_name: 'Launch',
  discount_type: 'COUPON_DISCOUNT_TYPE_PERCENTAGE',
  percent_off_bps: 2500,
}
const banner = (changes: Partial<Subscription>) =>
  planDiscountBanner(
    {
      subscription_id: 's',
      driver: 'SUBSCRIPTION_DRIVER_PLATFORM_BILLING',
      items: [{ price: { currency_code: 'JPY', list_price_cents: '2980' } }],
      active_discounts: [quarterOff],
      ...changes,
    },
    'USD',
    i18n.global.t,
  )

it('shows the next renewal in the currency of the plan', () => {
  expect(banner({})).toMatchObject({
    formattedDue: formatMoney(2235, 'JPY'),
    formattedSubtotal: formatMoney(2980, 'JPY'),
  })
})

// Two discounts together give a sentence without amounts, as does a plan that does not renew.
it.each<[Partial<Subscription>, string | undefined]>([
  [{ active_discounts: [] }, undefined],
  [{ driver: 'SUBSCRIPTION_DRIVER_STRIPE' }, undefined],
  [{ renewal_mode: 'RENEWAL_MODE_EXPIRE_AT_PERIOD_END' }, 'Saved discount: Launch'],
  [{ active_discounts: [{ ...quarterOff, applies_to_next_renewal: false }] }, 'Available discount: Launch'],
  [{ driver: 'SUBSCRIPTION_DRIVER_PLATFORM_FIXED_TERM' }, 'Available discount: Launch'],
  [{ active_discounts: [quarterOff, quarterOff] }, 'Next renewal discount: Launch'],
])('promises no amount for %j', (changes, sentence) => {
  const shown = banner(changes)
  // Compares only the beginning, as more text may follow the name.
  expect(shown && 'text' in shown ? shown.text.slice(0, sentence?.length) : undefined).toBe(sentence)
})
