import { expect, it } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import {
  billingSettingsChanged,
  creditInputToMicros,
  creditMicrosToInput,
  currencyMinorUnitDigits,
  formatMoney,
  majorToMinorUnits,
  safeHttpsUrl,
  sandboxMeterSegments,
} from './billing-formatters'
import { billingPeriodOnlyLabel, billingPeriodSuffix, parseBillingPeriod } from './billing-periods'
import type { StorefrontCard, Subscription } from './billing-types'
import {
  computeCardSavingsMinor,
  computePeriodSavings,
  extractSortedBillingPeriods,
  resolveVisibleStorefrontCards,
} from './storefront-cards'
import {
  formatActiveSubscriptionDiscountsList,
  resolveSubscriptionNextRenewalQuote,
} from './subscription-discounts'
import { isSettledPlatformSubscription, resolvePastDueInvoiceAmount } from './subscription-rules'

await i18nReady
const { t } = i18n.global

const digitsOf = (text: string) => text.replace(/\D/g, '')

it.for([
  ['jpy', undefined, 0],
  [' KWD ', undefined, 3],
  ['USD', 4, 4],
  ['USD', 2.5, 2],
  ['', undefined, 2],
  ['coins', undefined, 2],
] as const)('knows the digits of %s with an override of %s', ([code, override, digits]) => {
  expect(currencyMinorUnitDigits(code, override)).toBe(digits)
})

it('keeps every minor unit, typed and shown', () => {
  expect([19.99, 0.125, 1.005, Number.NaN].map((major) => majorToMinorUnits(major, 'USD'))).toEqual([
    1999, 13, 101, 0,
  ])
  for (const currency of ['USD', 'JPY', 'KWD', 'coins', '']) {
    expect(digitsOf(formatMoney('9223372036854775807', currency))).toBe('9223372036854775807')
  }
  expect(['USD', 'JPY', 'KWD'].map((currency) => digitsOf(formatMoney(5, currency)))).toEqual([
    '005',
    '5',
    '0005',
  ])
})

it('reads and writes Credits exactly', () => {
  for (const text of ['0', '1.5', '0.000001', '9223372036854.775807']) {
    expect(creditMicrosToInput(creditInputToMicros(text))).toBe(text)
  }
  for (const text of ['1.', '.5', '1.1234567', '-1', '1,000', '9223372036854.775808']) {
    expect(() => creditInputToMicros(text)).toThrow(/Credit amount/)
  }
  expect(billingSettingsChanged({ overage_cap_credit_micros: '1500000' }, false, '1.50')).toBe(false)
})

it('sends nobody to an address that is not https', () => {
  const addresses = [' HTTPS://Pay.test ', 'http://pay.test', '/pay', 'javascript:alert(1)', 7]
  expect(addresses.map(safeHttpsUrl)).toEqual(['https://pay.test/', null, null, null, null])
})

it('splits a meter at the quota', () => {
  expect(sandboxMeterSegments(15, 10, 5)).toEqual({ used: 67, overage: 33 })
  expect(sandboxMeterSegments(1, 0, 0)).toEqual({ used: 100, overage: 0 })
})

const card = (target_plan_id: string, period_iso8601: string, price_cents: number): StorefrontCard => ({
  target_plan_id,
  period_iso8601,
  price_cents,
})

it('parses, orders and names periods', () => {
  expect(['P0M', 'P1.5M', 'PT1H', 'P1Y6M', ''].map(parseBillingPeriod)).toEqual(Array(5).fill(null))
  const cards = ['P1Y', 'P12M', ' p01m', 'P1W', 'P14D', 'P1M'].map((period) => card('a', period, 1))
  expect(extractSortedBillingPeriods(cards)).toEqual(['P14D', 'P1W', 'P1M', 'P12M', 'P1Y'])
  expect(['P1M', 'P3M'].map((period) => billingPeriodSuffix(period, t))).toEqual(['/mo', '/3 months'])
  expect(billingPeriodOnlyLabel('P6M', t)).toBe('Every 6 months billing only')
})

it('shows one card for each plan, and never overstates a saving', () => {
  const cards = [
    card('a', 'P1M', 1000),
    card('free', 'P1M', 0),
    card('b', 'P1Y', 50_000),
    card('a', 'P1Y', 10_000),
  ]
  const shown = (period: string) =>
    resolveVisibleStorefrontCards(cards, ['P1M', 'P1Y'], period).map((each) => [
      cards.indexOf(each.card),
      each.crossPeriodFallback,
    ])
  expect(shown('P1Y').flat()).toEqual([3, false, 1, false, 2, false])
  expect(shown('P1M').flat()).toEqual([0, false, 1, false, 2, true])
  expect(computePeriodSavings(cards, 'P1Y')).toEqual({ maxPercent: 16, uniform: false })
  expect(computeCardSavingsMinor(cards, cards[3]!)).toBe(2000)
})

const subscription = (more: Partial<Subscription> = {}): Subscription => ({
  subscription_id: 's',
  status: 'SUBSCRIPTION_STATUS_ACTIVE',
  driver: 'SUBSCRIPTION_DRIVER_PLATFORM_BILLING',
  items: [
    {
      status: 'SUBSCRIPTION_ITEM_STATUS_ACTIVE',
      plan_id: 'go',
      plan: { name: 'Go' },
      price: { currency_code: 'USD', list_price_cents: '2000', billing_interval_iso8601: 'P1M' },
    },
  ],
  ...more,
})
const quarterOff = {
  coupon_name: 'Launch',
  discount_type: 'COUPON_DISCOUNT_TYPE_PERCENTAGE',
  percent_off_bps: 2500,
  remaining_cycles: 3,
}

it.for<[string, Partial<Subscription>, number | undefined]>([
  ['one discount', {}, 1500],
  ['more than everything off', { active_discounts: [{ ...quarterOff, percent_off_bps: 15_000 }] }, 0],
  ['two discounts', { active_discounts: [quarterOff, quarterOff] }, undefined],
  ['a change of plan', { pending_change: {} }, undefined],
  [
    'the server’s figures',
    { next_renewal_subtotal_minor: '2000', next_renewal_amount_due_minor: '1700' },
    1700,
  ],
  ['no renewal', { cancel_at_period_end: true }, undefined],
])('quotes the next renewal with %s', ([, more, due]) => {
  const quote = resolveSubscriptionNextRenewalQuote(subscription({ active_discounts: [quarterOff], ...more }))
  expect(quote?.amountDueMinor).toBe(due)
})

it('words discounts, and skips the one that says nothing', () => {
  expect(formatActiveSubscriptionDiscountsList([{}, quarterOff], 'USD', t)).toBe(
    'Launch (-25% · 3 cycles left)',
  )
})

it.for([
  [{ expectedPlanId: 'go', expectedPlanName: 'ゴー' }, {}, true],
  [{ expectedPlanName: ' go ' }, { active_upgrade_invoice_id: ' ' }, true],
  [{ expectedPlanId: 'pro' }, {}, false],
  [{ expectedPlanId: 'go', expectedBillingInterval: 'P1Y' }, {}, false],
  [{ subscriptionId: 'other' }, {}, false],
  [{}, { active_renewal_invoice_id: 'open' }, false],
  [{}, { status: 'SUBSCRIPTION_STATUS_PENDING_ACTIVATION' }, false],
] as const)('has %j settled on %j: %s', ([target, more, isSettled]) => {
  expect(isSettledPlatformSubscription([subscription(more)], target)).toBe(isSettled)
})

it('asks for what is left of the overdue invoice', () => {
  const open = { status: 'INVOICE_STATUS_OPEN', currency: 'usd', correlation_type: 'subscription_renewal' }
  const invoices = [
    { ...open, invoice_id: 'old', outstanding_amount: 1 },
    { ...open, invoice_id: 'due', outstanding_amount: '700', total_amount: 2000 },
  ]
  expect(resolvePastDueInvoiceAmount(invoices, subscription({ active_renewal_invoice_id: 'due' }))).toEqual({
    cents: 700,
    currency: 'USD',
  })
})
