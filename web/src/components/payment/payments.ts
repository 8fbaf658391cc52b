/**
 * The payments and set-ups that are under way. It sends orders so that none is paid twice, also from another window or
 * after a reload. It asks about those that may go through without it at every return to the window, and of the line. A
 * record waits on this device for the person who made it.
 */
import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { useEventListener } from '@vueuse/core'
import { defineStore } from 'pinia'
import { watch } from 'vue'
import { schedulePostSettlementBillingRefresh } from '@/composables/api/billing/billing-cache'
import { formatMoney } from '@/composables/api/billing/billing-formatters'
import type { CheckoutResult } from '@/composables/api/billing/payment-types'
import {
  endOf,
  type PaymentEnd,
  pollPaymentIntentSettled,
  pollPlatformSubscriptionSettled,
  type PollLimits,
} from '@/composables/api/billing/settlement-polls'
import {
  canChangePlan,
  classifyConfirmPaymentMethodSetup,
} from '@/composables/api/billing/subscription-rules'
import { useConfirmPaymentMethodSetup } from '@/composables/api/usePaymentMethods'
import { renderI18nMessage } from '@/i18n/catalogs'
import { getCurrentTeamId } from '@/lib/api-client'
import { apiErrorReason, apiErrorStatus, shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import { toastApiError } from '@/lib/api-error-toast'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import type { IsCurrent } from '@/utils/generation'
import { clearPurchaseReturn } from '@/utils/purchase-intent'
import { randomUUID } from '@/utils/random-uuid'
import { useStoredJson } from '@/utils/stored-json'
import { confirmPatiently, toastSetupOutcome } from './confirm-setup'
import { sentenceFor } from './payment-end'
import {
  isAway,
  isInDoubt,
  isLive,
  isRepeated,
  next,
  type PaymentEvent,
  type PaymentIds,
  type PaymentOrder,
  type PaymentRecord,
  readPaymentRecords,
} from './payment-record'

/** How long a click waits to hear whether the payment that it repeats has gone through since. */
const LOOK_MS = 1000
const OPEN_TOAST = 'open-payment'

export interface SetupRequest {
  mandateId: string
  teamId: string
  setAsDefault: boolean
  /** The payer has agreed to pay the open invoice with the new method. */
  retryOpenInvoice: boolean
}

type Call = (idempotencyKey: string) => Promise<CheckoutResult>

const paysInvoice = ({ flow }: PaymentOrder) => flow !== 'setup' && flow !== 'topup'

/** Whether a try was turned away, also because the server is still at an earlier one: it says nothing of the order. */
const isTurnedAway = (failure: unknown) =>
  [401, 403].includes(apiErrorStatus(failure) ?? 0) ||
  apiErrorReason(failure) === 'PAYMENT_IN_PROGRESS_PLEASE_WAIT'

/** Whether the same order may still be paid by the try that has failed. */
export const isUndecided = (failure: unknown) =>
  shouldPreserveIdempotencyKeyOnError(failure) || isTurnedAway(failure)

export const usePayments = defineStore('payments', () => {
  const queryCache = useQueryCache()
  const teams = useTeamStore()
  const user = useUserStore()
  const { mutateAsync: confirmMandate } = useConfirmPaymentMethodSetup()
  const stored = useStoredJson('tavro.billing.payments', readPaymentRecords)
  const callsUnderWay = new Map<string, Promise<CheckoutResult>>()
  const asked = new Set<string>()
  let tellers = 0

  const find = (isWanted: (record: PaymentRecord) => boolean) =>
    stored.value.find((each) => each.userId === user.userInfo.id && isLive(each) && isWanted(each))
  const findById = (id: string) =>
    find(({ intentId, mandateId }) => !!id && (intentId === id || mandateId === id))

  function put(key: string, record: PaymentRecord | undefined) {
    const others = stored.value.filter((each) => each.key !== key && isLive(each))
    stored.value = record ? [...others, record] : others
  }

  function note(key: string, event: PaymentEvent) {
    const record = find((each) => each.key === key)
    if (record) put(key, next(record, event))
  }

  const newRecord = (order: PaymentOrder): PaymentRecord => ({
    order,
    key: randomUUID(),
    userId: user.userInfo.id,
    state: 'sent',
    at: Date.now(),
  })

  /** Call it when a payment or set-up is over, and tell how it has ended. */
  function end(id: string | undefined) {
    const record = findById(id ?? '')
    if (record) put(record.key, undefined)
  }

  /** Call it when a payment or set-up may go through from here on, whatever becomes of this window. */
  function leave(order: PaymentOrder, ids: PaymentIds) {
    const id = ids.intentId || ids.mandateId
    if (!id) return
    const record = findById(id) ?? { ...newRecord(order), ...ids }
    put(record.key, next(record, { type: 'left' }))
  }

  /** Keeps this window's looks silent while a dialog or page tells how a payment ends. Call the result afterwards. */
  function tellMyself() {
    tellers += 1
    return () => {
      tellers -= 1
    }
  }

  /** The sentence for a payment that has ended so. */
  function sentence({ flow, teamId }: PaymentOrder, end: PaymentEnd, failureCode?: string): string {
    const team = teams.teams.find(({ team_id }) => team_id === teamId)
    return sentenceFor(flow, end, team?.name || team?.slug || teamId, failureCode)
  }

  /** Tells that a payment may still go through, so that the payer doesn't make it again. */
  function sayOpen(order: PaymentOrder) {
    schedulePostSettlementBillingRefresh(queryCache, order.teamId)
    toast.info(sentence(order, 'open'), { id: OPEN_TOAST })
  }

  /**
   * Asks until a payment is over, or time is up. Whoever calls it shows the sentence, and calls `end` once nothing is
   * left to wait for: a plan may be paid and not yet active. Undefined when out of date.
   */
  async function follow(order: PaymentOrder, intentId: string, isCurrent: IsCurrent, limits?: PollLimits) {
    const { teamId } = order
    const isCancelled = () => !isCurrent()
    const { intent, error } = await pollPaymentIntentSettled({ ...limits, intentId, teamId, isCancelled })
    if (!isCurrent()) return undefined
    const end = endOf(intent?.status)
    if (end !== 'open') schedulePostSettlementBillingRefresh(queryCache, teamId)
    return { end, sentence: sentence(order, end, intent?.failure_code), intent, error }
  }

  /** Looks at a payment that was left, and tells how it has ended. */
  async function look(record: PaymentRecord, isCurrent: IsCurrent, limits?: PollLimits) {
    const { key, order, intentId = '' } = record
    const seen = await follow(order, intentId, isCurrent, limits)
    if (!seen?.intent) return undefined
    const { status } = seen.intent
    if (seen.end === 'paid' && paysInvoice(order)) {
      // The plan may take longer, and then the next look tells.
      const isActive = await pollPlatformSubscriptionSettled({
        teamId: order.teamId,
        predicate: (subscriptions) => subscriptions.some(canChangePlan),
        isCancelled: () => !isCurrent(),
      })
      if (!isActive) return undefined
    }
    note(key, { type: 'seen', status })
    // "Still processing" is no longer true.
    if (seen.end !== 'open') toast.dismiss(OPEN_TOAST)
    if (seen.end === 'failed') toast.error(seen.sentence)
    if (seen.end === 'paid') toast.success(seen.sentence)
    if (seen.end === 'paid' && order.flow !== 'topup') clearPurchaseReturn()
    return status?.replace('PAYMENT_INTENT_STATUS_', '')
  }

  async function lookAtSetup(record: PaymentRecord, isCurrent: IsCurrent) {
    const { order, mandateId = '' } = record
    const setAsDefault = order.setAsDefault !== false
    const setup = { mandateId, teamId: order.teamId, setAsDefault, retryOpenInvoice: paysInvoice(order) }
    try {
      const outcome = classifyConfirmPaymentMethodSetup(await confirmMandate(setup))
      if (!isCurrent() || outcome.kind === 'mandate-incomplete') return
      end(mandateId)
      if (outcome.kind === 'saved-and-paid') clearPurchaseReturn()
      toastSetupOutcome(outcome, renderI18nMessage)
    } catch (error) {
      if (!isCurrent() || isUndecided(error)) return
      end(mandateId)
      toastApiError(error, renderI18nMessage('billing.paymentMethods.setupFailed'))
    }
  }

  async function ask(record: PaymentRecord) {
    const { key, mandateId } = record
    const isCurrent = () => tellers === 0 && !!find((each) => each.key === key)
    if (!isAway(record) || asked.has(key) || !isCurrent()) return
    asked.add(key)
    await (mandateId ? lookAtSetup(record, isCurrent) : look(record, isCurrent))
    asked.delete(key)
  }

  const askAll = () => Promise.all(stored.value.map(ask))
  useEventListener(window, ['focus', 'online'], askAll)
  watch(() => user.userInfo.id, askAll)

  /** Joins a call with the same key that has no answer yet: what it does is done, and told, once. */
  function join(key: string, call: Call) {
    const underWay = callsUnderWay.get(key) ?? call(key).finally(() => callsUnderWay.delete(key))
    callsUnderWay.set(key, underWay)
    return underWay
  }

  async function sendOnce(record: PaymentRecord, call: Call) {
    const { key, order } = record
    const earlier = find((each) => each.key === key)
    put(key, next(record, { type: 'sent' }))
    try {
      const answer = await join(key, call)
      note(key, { type: 'answered', answer })
      // The server has closed the team's earlier orders for its plan. The session of a set-up has no status.
      if (answer.status && paysInvoice(order)) {
        const isEarlier = (each: PaymentRecord) =>
          each.key !== key && each.order.teamId === order.teamId && paysInvoice(each.order)
        stored.value = stored.value.filter((each) => !isEarlier(each))
      }
      return answer
    } catch (failure) {
      if (isTurnedAway(failure)) put(key, earlier)
      else if (!isUndecided(failure)) note(key, { type: 'refused' })
      throw failure
    }
  }

  /**
   * Sends an order under an idempotency key. Without an answer the same order keeps that key, and a top-up does so until
   * it is over: it leads back to its form or page.
   */
  async function send(order: PaymentOrder, call: Call, isCurrent: IsCurrent): Promise<CheckoutResult> {
    const findEarlier = () => find((each) => isRepeated(each, order))
    const earlier = findEarlier()
    const status = earlier && isAway(earlier) && (await look(earlier, () => true, { timeoutMs: LOOK_MS }))
    if (status === 'SUCCEEDED' || status === 'PROCESSING') return { status, intent_id: earlier?.intentId }
    const record = findEarlier() ?? newRecord(order)
    return sendOnce(record, call).catch((failure: unknown) => {
      // Often only the answer was lost, and the same key brings it again. An order that was left could close a newer one.
      if (failure instanceof TypeError && isCurrent()) return sendOnce(record, call)
      throw failure
    })
  }

  /** Confirms a set-up for a dialog or page that tells what has come of it. While it is open, later looks go on. */
  async function confirmSetup(setup: SetupRequest, isCurrent: IsCurrent) {
    const { mandateId, teamId, setAsDefault, retryOpenInvoice } = setup
    const stopTelling = tellMyself()
    leave({ flow: retryOpenInvoice ? 'past-due' : 'setup', teamId, setAsDefault }, { mandateId })
    try {
      const answer = await confirmPatiently(() => confirmMandate(setup), isCurrent)
      if (classifyConfirmPaymentMethodSetup(answer).kind !== 'mandate-incomplete') end(mandateId)
      return answer
    } catch (failure) {
      if (!isUndecided(failure)) end(mandateId)
      throw failure
    } finally {
      stopTelling()
    }
  }

  /** Whether this person has begun the set-up here, in order to pay the open invoice with it. */
  function hasAgreedToPay(mandateId: string) {
    const record = findById(mandateId)
    return !!record && paysInvoice(record.order)
  }

  /**
   * What a pay sheet has to know of an earlier payment for the current team: the line that tells of it, and the saved
   * method with which alone it is safe to repeat. Of several top-ups, the one of this amount is about to be repeated.
   */
  function earlierPayment(isTopUp: boolean, amountMinor: number): { line?: string; instrumentId?: string } {
    const findHere = (isWanted: (record: PaymentRecord) => boolean) =>
      find(
        (each) =>
          each.order.teamId === getCurrentTeamId() &&
          (each.order.flow === 'topup') === isTopUp &&
          isWanted(each),
      )
    const processing = findHere(({ state }) => state === 'processing')
    if (processing) return { line: sentence(processing.order, 'open') }
    // Only a top-up can be sold twice.
    const isSameAmount = ({ order }: PaymentRecord) => order.amountCents === amountMinor
    const inDoubt =
      isTopUp && (findHere((each) => isInDoubt(each) && isSameAmount(each)) ?? findHere(isInDoubt))
    if (!inDoubt) return {}
    const { amountCents, currency, paymentInstrumentId } = inDoubt.order
    const amount = formatMoney(Number(amountCents), String(currency))
    return {
      line: renderI18nMessage('billing.topUp.doubtDescription', { amount }),
      instrumentId: String(paymentInstrumentId),
    }
  }

  return {
    send,
    leave,
    end,
    tellMyself,
    askAll,
    follow,
    sentence,
    sayOpen,
    confirmSetup,
    hasAgreedToPay,
    earlierPayment,
  }
})
