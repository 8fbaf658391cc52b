/** What is known of one payment, or of one set-up of a payment method, and what becomes of it. */
import type { CheckoutResult } from '@/composables/api/billing/payment-types'
import { isPaymentIntentSettled } from '@/composables/api/billing/settlement-polls'
import { firstText, isRecord, isSameJson } from '@/utils/records'

/** All that makes it this order: what is bought, and how it is paid. The same again is another try. */
export interface PaymentOrder {
  flow: string
  teamId: string
  [detail: string]: unknown
}

export interface PaymentIds {
  intentId?: string
  /** Of a set-up, which is done once the server has confirmed its mandate. */
  mandateId?: string
}

export interface PaymentRecord extends PaymentIds {
  order: PaymentOrder
  /** By it, the server recognises another try. */
  key: string
  userId: string
  /**
   * - `sent`: there is no answer yet.
   * - `shown`: the payer has a form before them, and has sent nothing.
   * - `away`: the card was sent, or the provider's page has opened. It may go through without this window.
   * - `processing`: the server says that the money is on its way.
   */
  state: 'sent' | 'shown' | 'away' | 'processing'
  /** When the order was sent, or its payer left it to the provider. */
  at: number
}

export type PaymentEvent =
  | { type: 'sent' | 'left' | 'refused' }
  | { type: 'answered'; answer: CheckoutResult }
  | { type: 'seen'; status: string | undefined }

/** After this long, the same order is a new one: later, if it may have been paid. */
const TRY_LIFE_MS = 15 * 60_000
const DOUBT_LIFE_MS = 24 * 3600_000
const DONE = ['SUCCEEDED', 'ACTIVATED', 'APPLIED', 'SCHEDULED', 'PAID']

export const isAway = ({ state }: PaymentRecord) => state === 'away' || state === 'processing'

/** Whether the call may have charged a saved method, though its answer is missing. */
export const isInDoubt = ({ state, order }: PaymentRecord) => state === 'sent' && !!order.paymentInstrumentId

export const isLive = (record: PaymentRecord, now = Date.now()) =>
  now - record.at < (isAway(record) || isInDoubt(record) ? DOUBT_LIFE_MS : TRY_LIFE_MS)

/**
 * Whether the order would be another try of the recorded one. A plan's key has served once there is an answer. An order
 * without a way to pay only books a change: the same one later is another, since it may have been taken back meanwhile.
 */
export const isRepeated = (record: PaymentRecord, order: PaymentOrder) =>
  (order.flow === 'topup' || record.state === 'sent') &&
  !!(order.paymentInstrumentId || order.providerCode) &&
  isSameJson(record.order, order)

/** The record after the event; undefined when nothing is left to remember. */
export function next(
  record: PaymentRecord,
  event: PaymentEvent,
  now = Date.now(),
): PaymentRecord | undefined {
  // A payment that was left stays so, as of then, until the server says what became of it.
  const become = (state: 'sent' | 'shown' | 'away', ids?: PaymentIds): PaymentRecord =>
    isAway(record) ? { ...record, ...ids } : { ...record, ...ids, state, at: now }
  switch (event.type) {
    case 'sent':
      return become('sent')
    case 'left':
      return become('away')
    case 'refused':
      return undefined
    case 'answered': {
      const { status = '', checkout, mandate_id: mandateId, intent_id } = event.answer
      const intentId = firstText(intent_id, checkout?.intent_id)
      if (checkout) return become('shown', { intentId, mandateId })
      return intentId && !DONE.includes(status) ? become('away', { intentId }) : undefined
    }
    case 'seen':
      if (isPaymentIntentSettled(event.status)) return undefined
      return { ...record, state: event.status?.endsWith('_PROCESSING') ? 'processing' : 'away' }
  }
}

const isPaymentRecord = (value: unknown): value is PaymentRecord =>
  isRecord(value) &&
  isRecord(value.order) &&
  typeof value.key === 'string' &&
  typeof value.userId === 'string' &&
  typeof value.at === 'number'

export const readPaymentRecords = (stored: unknown) =>
  Array.isArray(stored) ? stored.filter(isPaymentRecord) : []
