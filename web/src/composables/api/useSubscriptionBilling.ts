/** Starts, changes and ends a team's subscription. */
import { computed, type MaybeRefOrGetter } from 'vue'
import { useI18n } from 'vue-i18n'
import { mayBeDone } from '@/lib/api-error'
import { paymentChoiceFields, scopedBillingPost, useBillingMutation } from './billing/billing-calls'
import type { Subscription } from './billing/billing-types'
import type {
  CheckoutPreview,
  CheckoutResult,
  PaymentChoice,
  SubscriptionChangePreview,
} from './billing/payment-types'
import { readOrNull } from './billing/settlement-polls'
import { pickPrimarySubscription } from './billing/subscription-models'
import {
  isSettledPastDueSubscription,
  pickManagedSubscription,
  pickPlatformBillingSubscription,
  scheduleNoteOf,
} from './billing/subscription-rules'
import { fetchSubscriptions, TAVRO_NAMESPACE, useSubscriptions } from './useBilling'

/**
 * What a new subscription is ordered with. The preview and the checkout both take it, so the quote
 * and the purchase are built from the same fields.
 */
type Order = { planId: string; billingInterval: string; promotionCode?: string }
type Change = { subscriptionId: string; targetPlanId: string; targetBillingInterval: string }
/**
 * Ties a plan change to the quote that the user saw. Each field is optional, and an empty or false
 * one is sent as undefined.
 */
type QuoteBinding = {
  prorationTimestamp?: string
  previewFingerprint?: string
  acknowledgeForfeitedCredit?: boolean
}

const CHECKOUT_PATH = '/subscription/billing/checkout'
/**
 * The id is encoded so that it stays a single path segment, while the action is appended as it is
 * because it brings its own `/` or `:`. For example, id `a/b` with `:change-plan` ends in
 * `a%2Fb:change-plan`.
 */
const pathOf = (subscriptionId: string, action: string) =>
  `/subscription/billing/subscriptions/${encodeURIComponent(subscriptionId)}${action}`

/**
 * A promotion code of spaces only becomes undefined, so it is not sent as a code.
 */
const orderFields = (order: Order) => ({
  plan_id: order.planId,
  billing_interval: order.billingInterval,
  promotion_code: order.promotionCode?.trim() || undefined,
})
const changeFields = (change: Change) => ({
  target_plan_id: change.targetPlanId,
  target_billing_interval: change.targetBillingInterval,
})

export const previewSubscriptionCheckout = (order: Order, teamId?: string) =>
  scopedBillingPost<CheckoutPreview>(`${CHECKOUT_PATH}:preview`, orderFields(order), teamId)

/**
 * Sends the same order fields as the preview and adds how the user wants to pay.
 */
export const createSubscriptionCheckout = (input: Order & PaymentChoice, teamId?: string) =>
  scopedBillingPost<CheckoutResult>(
    CHECKOUT_PATH,
    { ...orderFields(input), ...paymentChoiceFields(input) },
    teamId,
  )

export const previewSubscriptionChange = (change: Change, teamId?: string) =>
  scopedBillingPost<SubscriptionChangePreview>(
    pathOf(change.subscriptionId, '/change:preview'),
    changeFields(change),
    teamId,
  )

/**
 * Sends the same target fields as `previewSubscriptionChange`, then the payment choice and the
 * quote's details. An `acknowledgeForfeitedCredit` of false goes out as undefined, so credit is
 * given up only on an explicit true.
 */
export const changeSubscriptionPlan = (input: Change & QuoteBinding & PaymentChoice, teamId?: string) =>
  scopedBillingPost<CheckoutResult>(
    pathOf(input.subscriptionId, ':change-plan'),
    {
      ...changeFields(input),
      ...paymentChoiceFields(input),
      proration_timestamp: input.prorationTimestamp || undefined,
      preview_fingerprint: input.previewFingerprint || undefined,
      acknowledge_forfeited_credit: input.acknowledgeForfeitedCredit || undefined,
    },
    teamId,
  )

export const cancelScheduledSubscriptionChange = (subscriptionId: string, teamId?: string) =>
  scopedBillingPost(pathOf(subscriptionId, '/scheduled-change:cancel'), {}, teamId)

/** Cancelling a subscription that is past due ends it at once. */
export const setSubscriptionCancelAtPeriodEnd = (
  input: { subscriptionId: string; cancelAtPeriodEnd: boolean },
  teamId?: string,
) =>
  scopedBillingPost(
    pathOf(input.subscriptionId, ':cancel-at-period-end'),
    { cancel_at_period_end: input.cancelAtPeriodEnd },
    teamId,
  )

export const payPastDueSubscriptionInvoice = (
  input: { subscriptionId: string } & PaymentChoice,
  teamId?: string,
) =>
  scopedBillingPost<CheckoutResult>(
    pathOf(input.subscriptionId, ':pay-past-due'),
    paymentChoiceFields(input),
    teamId,
  )

/** Whether a call that failed is done all the same: its answer was lost, or another window was faster. */
async function isDone(failure: unknown, teamId: string, shows: (subscription: Subscription) => boolean) {
  // A failure that rules out success needs no further read.
  if (!mayBeDone(failure)) return false
  // If this read gives null, the call counts as not done, and the caller throws its first failure
  // rather than one from this check.
  const subscriptions = await readOrNull((signal) => fetchSubscriptions(teamId, { signal }))
  return !!subscriptions?.some(shows)
}

/**
 * Only an `ACTIVATED` answer passes the `after` test; with any other status the subscription is
 * not yet running.
 */
export const useCreateSubscriptionCheckout = () =>
  useBillingMutation(createSubscriptionCheckout, { after: ({ status }) => status === 'ACTIVATED' })

export const useChangeSubscriptionPlan = () =>
  useBillingMutation(changeSubscriptionPlan, {
    // A change that is only scheduled counts too, since it already alters what the subscription
    // shows as pending.
    after: ({ status }) => status === 'APPLIED' || status === 'SCHEDULED',
  })

export const useCancelScheduledSubscriptionChange = () =>
  useBillingMutation(async ({ subscriptionId }: { subscriptionId: string }, teamId) => {
    // The subscription must still be listed and have no pending change. One that is absent from
    // the list proves nothing, so the failure stands.
    const isTakenBack = (each: Subscription) =>
      each.subscription_id === subscriptionId && !each.pending_change
    try {
      await cancelScheduledSubscriptionChange(subscriptionId, teamId)
    } catch (failure) {
      // When the list shows that the change is gone, the failure is swallowed and the mutation
      // succeeds. Otherwise the first error goes on to the caller.
      if (!(await isDone(failure, teamId, isTakenBack))) throw failure
    }
  })

/**
 * There is no check of the list here: a failed call is reported as failed.
 */
export const useSetSubscriptionCancelAtPeriodEnd = () => useBillingMutation(setSubscriptionCancelAtPeriodEnd)

export const usePayPastDueSubscriptionInvoice = () =>
  useBillingMutation(
    async (input: { subscriptionId: string } & PaymentChoice, teamId): Promise<CheckoutResult> => {
      // The rule takes a list, so each subscription is passed alone and `some` in `isDone` can
      // test them one by one.
      const isPaid = (each: Subscription) => isSettledPastDueSubscription([each], '', input.subscriptionId)
      try {
        return await payPastDueSubscriptionInvoice(input, teamId)
      } catch (failure) {
        if (!(await isDone(failure, teamId, isPaid))) throw failure
        // Stands in for the answer that never came. With this status the mutation passes its
        // `after` test just like an ordinary payment.
        return { status: 'PAID' }
      }
    },
    { after: ({ status }) => status === 'PAID' },
  )

/** The team's subscriptions, ended ones included, and the ones among them that matter. */
export function useSubscriptionBilling(enabled: MaybeRefOrGetter<boolean> = true) {
  const { t } = useI18n()
  const query = useSubscriptions(TAVRO_NAMESPACE, enabled, { includeHistory: true })
  // Empty before the first answer too, so an empty list alone does not mean that the team has no
  // subscription. `ready` tells the two apart, and it turns false again when a later read fails.
  const subscriptions = computed(() => query.data.value ?? [])
  const primarySubscription = computed(() => pickPrimarySubscription(subscriptions.value))
  const platformSubscription = computed(() => pickPlatformBillingSubscription(subscriptions.value))
  const managedSubscription = computed(() => pickManagedSubscription(subscriptions.value))
  return {
    subscriptions,
    primarySubscription,
    platformSubscription,
    managedSubscription,
    platformManaged: computed(() => !!platformSubscription.value),
    managed: computed(() => !!managedSubscription.value),
    ready: computed(() => query.data.value !== undefined && !query.error.value),
    error: query.error,
    asyncStatus: query.asyncStatus,
    scheduledNote: computed(() => scheduleNoteOf(primarySubscription.value, t)),
    // Passes true so that a failed read rejects, for callers that must know whether the new state
    // has arrived.
    refetch: () => query.refetch(true),
    /** Never rejects: a failure shows in `error` only. */
    retry: () => query.refetch(),
  }
}
