/**
 * The keys of orders that may have reached the server. They outlive their dialog and a reload, and all windows share
 * them.
 */
import { createGlobalState, promiseTimeout } from '@vueuse/core'
import { apiErrorReason, apiErrorStatus, shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import { randomUUID } from '@/utils/random-uuid'
import { isRecord, isSameJson, type OpenRecord } from '@/utils/records'
import { useStoredJson } from '@/utils/stored-json'
import { mayBePaid } from './find-payment'

/** After this long, the same order counts as a new one and no longer as another try. */
const KEY_LIFE_MS = 15 * 60_000
/** A key under which money may have moved is kept until the payer has had time to come back to it. */
const DOUBTFUL_KEY_LIFE_MS = 24 * 3600_000
/** A call that has not failed by then has ended without this page, as at a reload. */
const LONGEST_CALL_MS = 150_000
/** A page that is left fails its calls first, while the server still works on them; no timer of it fires any more. */
const LEAVING_MS = 100
/** The server writes the ledger a moment after a payment. */
const LEDGER_DELAY_MS = 3000

interface Doubt {
  mayHaveCharged: boolean
  /** The payment that the order has led to, where it is known. */
  intentId?: string
  /** When the call failed without an answer. */
  lostAt?: number
}

export interface OpenOrder extends Doubt {
  order: OpenRecord
  key: string
  keptAt: number
}

const isOpenOrder = (value: unknown): value is OpenOrder =>
  isRecord(value) &&
  isRecord(value.order) &&
  typeof value.key === 'string' &&
  typeof value.keptAt === 'number'

const useStoredOrders = createGlobalState(() =>
  useStoredJson('tavro.billing.open-orders', (stored) =>
    Array.isArray(stored) ? stored.filter(isOpenOrder) : [],
  ),
)

export const openOrders = () =>
  useStoredOrders().value.filter(
    ({ keptAt, mayHaveCharged }) =>
      Date.now() - keptAt < (mayHaveCharged ? DOUBTFUL_KEY_LIFE_MS : KEY_LIFE_MS),
  )

const findOrder = (order: OpenRecord) => openOrders().find((each) => isSameJson(each.order, order))
const othersThan = (order: OpenRecord) => openOrders().filter((each) => !isSameJson(each.order, order))

/** Stores the key, so that the next sending of this order is another try under it. */
export function keepKey(order: OpenRecord, key: string, doubt: Doubt) {
  useStoredOrders().value = [...othersThan(order), { order, key, keptAt: Date.now(), ...doubt }]
}

export function forgetKey(order: OpenRecord) {
  useStoredOrders().value = othersThan(order)
}

/** Marks the order of a payment that may go through at any time. */
export function doubtPayment(intentId: string) {
  useStoredOrders().value = openOrders().map((each) =>
    each.intentId === intentId ? { ...each, mayHaveCharged: true } : each,
  )
}

/** Forgets the keys of a payment that is over, however it ended. */
export function forgetPaymentKeys(intentId: string) {
  useStoredOrders().value = openOrders().filter((each) => each.intentId !== intentId)
}

/** Marks an order that is known to have taken no money so far. A key that it has stays. */
export function markUncharged(order: OpenRecord) {
  const kept = findOrder(order)
  if (kept) keepKey(order, kept.key, { mayHaveCharged: false })
}

/** Looks whether an order in doubt has led to a payment. If it hasn't, another one can be made at once. */
export async function clearDoubt(order: OpenRecord) {
  const kept = findOrder(order)
  // `open-payments.ts` asks about a payment that is known.
  if (!kept?.mayHaveCharged || kept.intentId) return
  const { keptAt, lostAt = keptAt + LONGEST_CALL_MS } = kept
  if (lostAt > Date.now()) return
  await promiseTimeout(lostAt + LEDGER_DELAY_MS - Date.now())
  const isFound = await mayBePaid(order, keptAt)
  // The order may have been sent again meanwhile.
  if (!isFound && findOrder(order)?.keptAt === keptAt) markUncharged(order)
}

const callsUnderWay = new Map<string, Promise<unknown>>()

/** Sends a call, or joins the one with the same key that has no answer yet: its outcome is reported once. */
export function joinCall<Answer>(key: string, call: () => Promise<Answer>): Promise<Answer> {
  const underWay = callsUnderWay.get(key) as Promise<Answer> | undefined
  if (underWay) return underWay
  const sent = call().finally(() => callsUnderWay.delete(key))
  callsUnderWay.set(key, sent)
  return sent
}

/**
 * Sends an order under its idempotency key. The same order gets the same key until the server has clearly answered it,
 * so trying again never pays twice. `order` is everything that makes it this order, the team included.
 */
export async function sendOnce<Answer>(
  order: OpenRecord,
  send: (idempotencyKey: string) => Promise<Answer>,
  { mayCharge = false } = {},
) {
  const earlier = findOrder(order)
  const key = earlier?.key ?? randomUUID()
  const mayHaveCharged = mayCharge || !!earlier?.mayHaveCharged
  const doubt = { mayHaveCharged, intentId: earlier?.mayHaveCharged ? earlier.intentId : undefined }
  keepKey(order, key, doubt)
  try {
    const answer = await send(key)
    forgetKey(order)
    return answer
  } catch (error) {
    // A try that was turned away, also because the server is still at an earlier one, says nothing about that one.
    const isTurnedAway =
      [401, 403].includes(apiErrorStatus(error) ?? 0) ||
      apiErrorReason(error) === 'PAYMENT_IN_PROGRESS_PLEASE_WAIT'
    if (shouldPreserveIdempotencyKeyOnError(error)) {
      const lostAt = Date.now()
      await promiseTimeout(LEAVING_MS)
      keepKey(order, key, { ...doubt, lostAt })
      await clearDoubt(order)
    } else if (!earlier || !isTurnedAway) forgetKey(order)
    throw error
  }
}
