/*
 * Runs a table of cards through the notice for a plan granted until a date and compares the kind
 * that comes back. The grant ends in 2999 or 2001, so the real clock can decide whether it still
 * runs.
 */
import { expect, it } from 'vitest'
import type { StorefrontCard, Subscription } from '@/composables/api/billing/billing-types'
import { fixedTermNotice } from './fixed-term-notice'

const cardOf = (plan: string, price_cents: number, period_iso8601 = 'P1M'): StorefrontCard => ({
  target_plan_id: plan,
  price_cents,
  period_iso8601,
  currency_code: 'USD',
})
/**
 * At 2000 a month, this lies above lite's 12,000 a year (1000 a month) and below pro's 10,000 a
 * month.
 */
const grantCard = cardOf('go', 2000)

it.each([
  ['the granted plan', cardOf('go', 20_000, 'P1Y'), '2999', 'extend'],
  ['a plan that costs less a month', cardOf('lite', 12_000, 'P1Y'), '2999', 'downgrade-replace'],
  ['a dearer plan', cardOf('pro', 10_000), '2999', undefined],
  ['a cheaper plan after the grant has ended', cardOf('lite', 1000), '2001', undefined],
])('tells what subscribing to %s does to a grant', (_name, card, endYear, kind) => {
  const grant: Subscription = {
    subscription_id: 'grant',
    driver: 'SUBSCRIPTION_DRIVER_PLATFORM_FIXED_TERM',
    status: 'SUBSCRIPTION_STATUS_ACTIVE',
    current_period_end: `${endYear}-01-01T00:00:00Z`,
  }
  // The translator echoes its keys, so no messages need loading, and a null notice reads as
  // undefined here.
  expect(fixedTermNotice({ card, grant, grantCard, catalog: [] }, (key) => key)?.kind).toBe(kind)
})
