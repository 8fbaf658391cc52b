/**
 * Remembers the set-up with which this window has agreed to pay the open invoice. The return address says so too, but
 * anybody can write an address, and the history can bring one back.
 */
import { safeSessionGet, safeSessionRemove, safeSessionSet } from './safe-storage'

const KEY = 'tavro.billing.pay-after-setup'

export const rememberPayAfterSetup = (mandateId: string) => safeSessionSet(KEY, mandateId)

export const hasAgreedToPayAfterSetup = (mandateId: string) => safeSessionGet(KEY) === mandateId

export function forgetPayAfterSetup(mandateId: string) {
  if (hasAgreedToPayAfterSetup(mandateId)) safeSessionRemove(KEY)
}
