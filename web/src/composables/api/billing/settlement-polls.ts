/** Asks the server, for a limited time, whether a payment has taken effect. The functions never reject. */
import { promiseTimeout } from '@vueuse/core'
import { getCurrentTeamId } from '@/lib/api-client'
import { shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import { withTimeLimit } from '@/utils/time-limit'
import type { PlanQuota, Subscription } from './billing-types'
import type { PaymentIntent } from './payment-types'
import { planNameOf } from './subscription-models'
import { isSettledPlatformSubscription, pickPlatformBillingSubscription } from './subscription-rules'
import { fetchPlanQuota, fetchSubscriptions } from '../useBilling'
import { getPaymentIntent } from '../useWalletTopup'

const SUBSCRIPTION_POLL_TIMEOUT_MS = 15_000
/** A read that begins just before a deadline still gets this long. */
const SHORTEST_READ_LIMIT_MS = 3000
/** The time limit of reads that a payment can do without. */
const SIDE_READ_LIMIT_MS = 5000

export interface UpgradeCelebrationSnapshot {
  planName: string
  quota: PlanQuota | null
}

/** A dialog can't be closed while it confirms, so no read may outlast its poll for long. */
export const readBefore = <Answer>(deadline: number, read: (signal: AbortSignal) => Promise<Answer>) =>
  withTimeLimit(Math.max(SHORTEST_READ_LIMIT_MS, deadline - Date.now()), read)

/** Null when the read fails or takes long: the caller goes on without it. */
export const readOrNull = <Answer>(read: (signal: AbortSignal) => Promise<Answer>) =>
  withTimeLimit(SIDE_READ_LIMIT_MS, read).catch(() => null)

export async function pollPlatformSubscriptionSettled(options: {
  teamId: string
  predicate?: (subscriptions: Subscription[]) => boolean
  intervalMs?: number
  timeoutMs?: number
  isCancelled?: () => boolean
}): Promise<boolean> {
  const { teamId, predicate = isSettledPlatformSubscription, intervalMs = 1200, isCancelled } = options
  const deadline = Date.now() + (options.timeoutMs ?? SUBSCRIPTION_POLL_TIMEOUT_MS)
  while (Date.now() < deadline && !isCancelled?.()) {
    // A failed read only means that nothing is known yet.
    const subscriptions = await readBefore(deadline, (signal) =>
      fetchSubscriptions(teamId, { signal }),
    ).catch(() => [])
    if (isCancelled?.()) return false
    if (predicate(subscriptions)) return true
    await promiseTimeout(intervalMs)
  }
  return false
}

/** An open payment may still go through. */
export type PaymentEnd = 'paid' | 'failed' | 'cancelled' | 'open'

const ENDS: Record<string, PaymentEnd> = {
  PAYMENT_INTENT_STATUS_SUCCEEDED: 'paid',
  PAYMENT_INTENT_STATUS_FAILED: 'failed',
  PAYMENT_INTENT_STATUS_CANCELLED: 'cancelled',
}

export const endOf = (status: string | undefined): PaymentEnd => ENDS[status ?? ''] ?? 'open'
export const isPaymentIntentSettled = (status: string | undefined) => endOf(status) !== 'open'

/** The last intent that was read, and why the last read failed, if it did. */
interface SeenIntent {
  intent?: PaymentIntent
  error?: unknown
}

export interface PollLimits {
  timeoutMs?: number
  initialIntervalMs?: number
  maxIntervalMs?: number
  /** Whether asking again is of no use. By default, that is when the intent has settled or the server refuses. */
  isOver?: (seen: SeenIntent) => boolean
}

const isOverOrRefused = ({ intent, error }: SeenIntent) =>
  error ? !shouldPreserveIdempotencyKeyOnError(error) : isPaymentIntentSettled(intent?.status)

export async function pollPaymentIntentSettled(
  options: PollLimits & { intentId: string; teamId?: string; isCancelled?: () => boolean },
): Promise<SeenIntent> {
  const { teamId = getCurrentTeamId(), timeoutMs = 12_000, initialIntervalMs = 500, isCancelled } = options
  const { isOver = isOverOrRefused, maxIntervalMs = 2500 } = options
  const intentId = options.intentId.trim()
  const deadline = Date.now() + timeoutMs
  let interval = Math.max(1, initialIntervalMs)
  const ceiling = Math.max(interval, maxIntervalMs)
  let seen: SeenIntent = {}

  while (intentId && !isCancelled?.()) {
    try {
      seen = { intent: await readBefore(deadline, (signal) => getPaymentIntent(intentId, teamId, signal)) }
    } catch (error) {
      seen = { ...seen, error }
    }
    const timeLeft = deadline - Date.now()
    if (isOver(seen) || isCancelled?.() || timeLeft <= 0) break
    await promiseTimeout(Math.min(interval, timeLeft))
    interval = Math.min(ceiling, Math.round(interval * 1.5))
  }
  return seen
}

export async function fetchPlatformBillingPlanName(teamId: string, signal?: AbortSignal): Promise<string> {
  return teamId
    ? planNameOf(pickPlatformBillingSubscription(await fetchSubscriptions(teamId, { signal })))
    : ''
}

export async function fetchUpgradeCelebrationSnapshot(
  teamId: string,
  fallbackPlanName = '',
): Promise<UpgradeCelebrationSnapshot> {
  const [planName, quota] = await Promise.all([
    readOrNull((signal) => fetchPlatformBillingPlanName(teamId, signal)),
    readOrNull((signal) => fetchPlanQuota(teamId, signal)),
  ])
  return { planName: planName || fallbackPlanName, quota }
}
