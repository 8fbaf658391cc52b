/*
 * Checks that an address for the plans page keeps at most a valid plan code, and that a remembered
 * purchase can be read back until its context is cleared.
 */
import { expect, it } from 'vitest'
import {
  clearPurchaseContext,
  purchaseReturnTo,
  readPurchaseReturn,
  rememberPurchaseReturn,
} from './purchase-intent'

it.each([
  ['/plans?plan=pro&next=/x#y', '/plans?plan=pro'],
  ['/plans?plan=Pro', '/plans'],
  [`/plans?plan=${'a'.repeat(65)}`, '/plans'],
  ['/plans/../settings', ''],
  ['https://elsewhere.test/plans', ''],
  [['/plans'], ''],
])('reads %s as "%s"', (given, path) => {
  expect(purchaseReturnTo(given)).toBe(path)
})

it('finds the purchase again until it is confirmed', () => {
  rememberPurchaseReturn('team', 'pro', { planId: ' p1 ', planName: ' ' })
  // The blank plan name must be missing altogether, since strict equality tells an absent field
  // from an undefined one.
  expect(readPurchaseReturn()).toStrictEqual({ teamId: 'team', path: '/plans?plan=pro', planId: 'p1' })
  clearPurchaseContext()
  expect(readPurchaseReturn()).toBeNull()
})
