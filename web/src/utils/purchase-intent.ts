/** What a window has to know of a plan purchase when it comes back from the payment provider. */
import { asRecord, asText, trimmedText } from './records'
import { readSessionJson, safeSessionGet, safeSessionRemove, safeSessionSet } from './safe-storage'

const RETURN_KEY = 'tavro.billing.purchase-return'
const AUTO_PURCHASE_KEY = 'tavro.billing.auto-purchase'
const PLAN_CODE = /^[a-z][a-z0-9_-]{0,63}$/

interface PlanNames {
  planId?: string
  planName?: string
}
export interface PurchaseReturn extends PlanNames {
  teamId: string
  path: string
}

/** The storefront code in a value from outside; empty when it is none. */
export const purchasePlan = (value: unknown) =>
  typeof value === 'string' && PLAN_CODE.test(value) ? value : ''

export const purchasePath = (plan: string) => (plan ? `/plans?plan=${encodeURIComponent(plan)}` : '/plans')

/** The plans page with at most a plan code; empty for any other address. */
export function purchaseReturnTo(value: unknown): string {
  if (typeof value !== 'string' || !/^\/plans(\?|$)/.test(value)) return ''
  return purchasePath(purchasePlan(new URL(value, 'https://in-app.invalid').searchParams.get('plan')))
}

export const requestedPlanCard = <Card extends { code?: string }>(cards: readonly Card[], plan: string) =>
  cards.find(({ code }) => code === plan)

function givenNames(source: { planId?: unknown; planName?: unknown }): PlanNames {
  const planId = trimmedText(source.planId)
  const planName = trimmedText(source.planName)
  return { ...(planId && { planId }), ...(planName && { planName }) }
}

/** Stores the way back from the payment provider. Throws when the storage refuses, so that the caller can decide. */
export function rememberPurchaseReturn(teamId: string, plan: string, meta: PlanNames = {}) {
  sessionStorage.setItem(
    RETURN_KEY,
    JSON.stringify({ teamId, path: purchasePath(plan), ...givenNames(meta) }),
  )
}

export function readPurchaseReturn(): PurchaseReturn | null {
  const stored = asRecord(readSessionJson(RETURN_KEY))
  const teamId = asText(stored.teamId)
  const path = purchaseReturnTo(stored.path)
  return teamId && path ? { teamId, path, ...givenNames(stored) } : null
}

export const clearPurchaseReturn = () => safeSessionRemove(RETURN_KEY)

export const autoPurchaseAttempted = (key: string) => safeSessionGet(AUTO_PURCHASE_KEY) === key

export function rememberAutoPurchase(key: string) {
  safeSessionSet(AUTO_PURCHASE_KEY, key)
}

/** Allows the purchase to open once more, since the payer asks for it again. */
export const clearAutoPurchase = () => safeSessionRemove(AUTO_PURCHASE_KEY)

export function clearPurchaseContext() {
  clearPurchaseReturn()
  clearAutoPurchase()
}
