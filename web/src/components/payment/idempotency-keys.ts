/** The keys of orders that may have reached the server. They outlive their dialog and a reload, and all windows share them. */
import { createGlobalState } from '@vueuse/core'
import { apiErrorStatus, shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import { randomUUID } from '@/utils/random-uuid'
import { isRecord, isSameJson, type OpenRecord } from '@/utils/records'
import { useStoredJson } from '@/utils/stored-json'

/** After this long, the same order is taken for a new wish and no longer for another try. */
const KEY_LIFE_MS = 15 * 60_000
/** A key under which money may have moved is kept until the payer has had time to come back to it. */
const DOUBTFUL_KEY_LIFE_MS = 24 * 3600_000

export interface OpenOrder {
  order: OpenRecord
  key: string
  keptAt: number
  mayHaveCharged: boolean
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

/** The next sending of this order will be another try under this key. */
export function keepKey(order: OpenRecord, key: string, { mayHaveCharged }: { mayHaveCharged: boolean }) {
  useStoredOrders().value = [...othersThan(order), { order, key, keptAt: Date.now(), mayHaveCharged }]
}

export function forgetKey(order: OpenRecord) {
  useStoredOrders().value = othersThan(order)
}

/** The order is known to have taken no money so far. A key that it has stays. */
export function markUncharged(order: OpenRecord) {
  const kept = findOrder(order)
  if (kept) keepKey(order, kept.key, { mayHaveCharged: false })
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
  keepKey(order, key, { mayHaveCharged: mayCharge || !!earlier?.mayHaveCharged })
  try {
    const answer = await send(key)
    forgetKey(order)
    return answer
  } catch (error) {
    // A try that was turned away for its session or rights says nothing about the try before it.
    const isEarlierTryOpen = !!earlier && [401, 403].includes(apiErrorStatus(error) ?? 0)
    if (!isEarlierTryOpen && !shouldPreserveIdempotencyKeyOnError(error)) forgetKey(order)
    throw error
  }
}
