import { expect, it } from 'vitest'
import { isLive, isRepeated, next, type PaymentEvent, type PaymentRecord } from './payment-record'

const order = { flow: 'topup', teamId: 'anna', amountCents: 2000, providerCode: 'stripe' }
const recordIn = (state: PaymentRecord['state'], at = 1): PaymentRecord => ({
  order,
  key: 'k',
  userId: 'elena',
  state,
  at,
})
const answered = (answer: object): PaymentEvent => ({ type: 'answered', answer })
const seen = (status: string): PaymentEvent => ({ type: 'seen', status: `PAYMENT_INTENT_STATUS_${status}` })

it.for<[PaymentRecord['state'], PaymentEvent, Partial<PaymentRecord> | undefined]>([
  ['sent', { type: 'refused' }, undefined],
  ['sent', answered({ status: 'SUCCEEDED', intent_id: 'i' }), undefined],
  ['sent', answered({ checkout: { intent_id: 'i' } }), { state: 'shown', intentId: 'i', at: 9 }],
  ['sent', answered({ status: 'PROCESSING', intent_id: 'i' }), { state: 'away', intentId: 'i', at: 9 }],
  ['shown', { type: 'left' }, { state: 'away', at: 9 }],
  ['shown', { type: 'sent' }, { state: 'sent', at: 9 }],
  // What was left is asked about for a day, however often it is left or sent again.
  ['away', { type: 'left' }, { state: 'away', at: 1 }],
  ['away', answered({ checkout: { intent_id: 'i' } }), { state: 'away', at: 1 }],
  ['away', seen('REQUIRES_ACTION'), { state: 'away', at: 1 }],
  ['away', seen('PROCESSING'), { state: 'processing', at: 1 }],
  ['processing', seen('FAILED'), undefined],
])('makes of "%s", after %j: %j', ([state, event, expected]) => {
  const after = next(recordIn(state), event, 9)
  if (expected) expect(after).toMatchObject({ key: 'k', ...expected })
  else expect(after).toBeUndefined()
})

it('takes the same order for another try, but a plan only until it has an answer', () => {
  const plan = { flow: 'subscription', teamId: 'anna', planId: 'pro', providerCode: 'stripe' }
  expect(isRepeated(recordIn('away'), { ...order, paymentInstrumentId: undefined })).toBe(true)
  expect(isRepeated(recordIn('sent'), { ...order, amountCents: 2500 })).toBe(false)
  const states = ['sent', 'shown', 'away'] as const
  expect(states.map((state) => isRepeated({ ...recordIn(state), order: plan }, plan))).toEqual([
    true,
    false,
    false,
  ])
})

it('takes a change that costs nothing now for another one each time, since the first may have been taken back', () => {
  const change = { flow: 'subscription', teamId: 'anna', targetPlanId: 'go' }
  expect(isRepeated({ ...recordIn('sent'), order: change }, change)).toBe(false)
})

it('remembers a try for a quarter of an hour, and what was left for a day', () => {
  const hour = 3600_000
  expect([isLive(recordIn('sent', 0), hour), isLive(recordIn('away', 0), hour)]).toEqual([false, true])
  expect(isLive(recordIn('processing', 0), 25 * hour)).toBe(false)
})
