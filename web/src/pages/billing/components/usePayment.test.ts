/*
 * Checks when a repeated order keeps its idempotency key and when it gets a new one. Two cases go
 * through `pay` of `usePayment`, the other two call `send` of `usePayments` directly. Each passes
 * in a function that records the key it receives and then returns or throws a scripted answer, so
 * the list of keys shows which attempts count as the same order.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { ref } from 'vue'
import type { PaySelection } from '@/components/payment/pay-sheet-types'
import { usePayments } from '@/components/payment/payments'
import { usePayment } from '@/components/payment/usePayment'
import type { CheckoutResult } from '@/composables/api/billing/payment-types'
import { clientPlatformError } from '@/lib/platform-api'
import { runOnPage } from '../billing-page.fixtures'

const CARD: PaySelection = {
  kind: 'instrument',
  key: 'instrument:c1',
  instrument: { payment_instrument_id: 'c1' },
}

it('leads the same top-up back to the payment that the server was still processing', async () => {
  const open = ref(true)
  const { result: payment } = await runOnPage(() =>
    usePayment({ open, flow: 'topup', confirm: async () => {} }),
  )
  const keys: (string | undefined)[] = []
  for (let times = 1; times <= 2; times++) {
    // Set in each round, so that the second payment starts from an open dialog whatever the first
    // one did to it.
    open.value = true
    await flushPromises()
    await payment.pay({
      selection: CARD,
      order: { amountCents: 2000 },
      async call({ idempotencyKey }): Promise<CheckoutResult> {
        keys.push(idempotencyKey)
        return { status: 'PROCESSING', intent_id: 'i1' }
      },
      // The answer is still PROCESSING, so the round ends without a result, handing back the
      // intent together with its attempt.
      onAnswer: ({ intent_id: intentId }, attempt) => payment.closeUnconfirmed({ intentId, attempt }),
    })
  }
  expect(keys).toEqual([expect.any(String), keys[0]])
})

it('does not call a plan unpaid when only the answer to its purchase was lost', async () => {
  const { result: payment } = await runOnPage(() =>
    usePayment({ open: ref(true), flow: 'subscription', confirm: async () => {} }),
  )
  const keys: (string | undefined)[] = []
  const seen: CheckoutResult[] = []
  await payment.pay({
    selection: CARD,
    order: { planId: 'pro' },
    async call({ idempotencyKey }): Promise<CheckoutResult> {
      // `push` returns the new length, so only the first call throws. A TypeError is what `fetch`
      // rejects with when the network fails.
      if (keys.push(idempotencyKey) === 1) throw new TypeError('Failed to fetch')
      return { status: 'ACTIVATED' }
    },
    onAnswer: (answer) => void seen.push(answer),
  })
  expect(keys).toEqual([expect.any(String), keys[0]])
  // The lost answer must leave no trace: one answer is seen, the one from the second call, and no
  // error remains on the sheet.
  expect([seen, payment.sheet.value.submitError]).toEqual([[{ status: 'ACTIVATED' }], undefined])
})

it('repeats an order under its key as long as the server is still at the first try', async () => {
  const { result: payments } = await runOnPage(usePayments)
  const keys: string[] = []
  const inProgress = clientPlatformError(409, 'PAYMENT_IN_PROGRESS_PLEASE_WAIT')
  // Used up in order over three sends. The first send meets the lost answer, tries again and
  // rejects with the 409; the second meets the other 409; the third finds the list empty and
  // succeeds. That makes four calls, which must share one key.
  const failures = [new TypeError('Failed to fetch'), inProgress, inProgress]
  async function call(key: string) {
    keys.push(key)
    const failure = failures.shift()
    if (failure) throw failure
    return { status: 'SUCCEEDED' }
  }
  const order = { flow: 'topup', teamId: 'anna', amountCents: 2000, paymentInstrumentId: 'c1' }
  const send = () => payments.send(order, call, () => true)
  await expect(send()).rejects.toBe(inProgress)
  await expect(send()).rejects.toBe(inProgress)
  expect(await send()).toEqual({ status: 'SUCCEEDED' })
  expect(keys).toEqual(Array(4).fill(keys[0]))
})

it('orders a plan anew when another order has closed the first try, whose form would take no card', async () => {
  const { result: payments } = await runOnPage(usePayments)
  const order = { flow: 'subscription', teamId: 'anna', planId: 'pro' }
  const keys: string[] = []
  const send = (more: object, failure?: Error) =>
    payments.send(
      { ...order, ...more },
      async (key) => {
        keys.push(key)
        if (failure) throw failure
        // The key doubles as the intent id, so a new key also means a payment of its own.
        return { status: 'REQUIRES_PAYMENT', intent_id: key, checkout: {} }
      },
      () => true,
    )
  await expect(send({}, clientPlatformError(503))).rejects.toThrow()
  await send({ promotionCode: 'HARBOUR25' })
  await send({})
  // The first and third sends carry the same fields, yet the order with the promotion code in
  // between must keep the third from reusing the first key. Counting distinct keys leaves room for
  // a send that repeats its call under one key.
  expect(new Set(keys).size).toBe(3)
})
