import { expect, it } from 'vitest'
import type { StorefrontCard } from '@/composables/api/billing/billing-types'
import {
  includedBudgetRemainingPercent,
  pickPrimarySubscription,
  planNameOf,
} from '@/composables/api/billing/subscription-models'
import { menuUpgradeTarget } from './upgrade-target'

const card = (code: string, more: StorefrontCard = {}) => ({
  listing_id: code,
  code,
  name: code,
  state: 'STOREFRONT_CARD_STATE_AVAILABLE',
  ...more,
})
const current = (code: string) => card(code, { state: 'STOREFRONT_CARD_STATE_CURRENT' })

it.each<[string, StorefrontCard[], string | undefined, string?]>([
  ['the monthly plan first', [current('free'), card('go'), card('go-monthly')], 'go-monthly'],
  [
    'the next when that is refused',
    [current('go'), card('pro-monthly', { eligibility: { eligible: false } }), card('pro')],
    'pro',
  ],
  ['nothing from the top', [current('pro'), card('go')], undefined],
  ['nothing for a code that only looks like a key', [current('constructor'), card('go')], undefined],
  ['nothing when the named card is not current', [current('free'), card('go'), card('pro')], undefined, 'go'],
])('offers as upgrade %s', (_case, cards, code, currentId) => {
  expect(menuUpgradeTarget({ cards, current_listing_id: currentId })?.code).toBe(code)
})

it.each([
  ['200', '199', 1],
  ['201', '200', 0],
  ['3', '1', 67],
  ['10', '11', 0],
  ['0', '0', null],
  ['10', '-1', null],
])('leaves of %s after %s a percentage of %s', (limit_micros, used_micros, percent) => {
  expect(includedBudgetRemainingPercent({ has_budget: true, limit_micros, used_micros })).toBe(percent)
})

it('names the plan in force, not one that an upgrade has left behind', () => {
  const items = [
    { status: 'SUBSCRIPTION_ITEM_STATUS_CANCELLED', plan: { name: 'Go' } },
    { plan: { code: 'pro' } },
  ]
  const subscriptions = [
    { subscription_id: 'free', status: 'SUBSCRIPTION_STATUS_ACTIVE' },
    { subscription_id: 'paid', effective_base: true, items },
  ]
  expect(planNameOf(pickPrimarySubscription(subscriptions))).toBe('pro')
})
