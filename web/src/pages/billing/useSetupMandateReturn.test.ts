/*
 * Opens the billing page at the address a provider returns to, and checks the notices, the request
 * bodies and the final address. `comeBack` first plants a record that the payer agreed to pay,
 * then serves scripted answers one by one and waits until the address has settled. Cases that need
 * the question instead plant a record for another mandate, or reopen the address after a failed
 * payment.
 */
import { toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { readPurchaseReturn, rememberPurchaseReturn } from '@/utils/purchase-intent'
import { runOnPage } from './billing-page.fixtures'
import { useSetupMandateReturn } from './useSetupMandateReturn'

/**
 * Mixes the parameters that are removed after handling with `keep=1`, which must survive.
 */
const RETURN =
  '/settings/billing?setup_mandate_id=m1&retry_open_invoice=1&setup_intent_client_secret=s&type=SUCCESS_URL&keep=1'
const CLEAN = '/settings/billing?keep=1'
const SAVED = { mandate_status: 'PAYMENT_MANDATE_STATUS_ACTIVE' }
const retried = (status: string) => ({
  ...SAVED,
  retry_intent: { status: `PAYMENT_INTENT_STATUS_${status}` },
})

afterEach(() => {
  vi.restoreAllMocks()
  sessionStorage.clear()
  // The pages of earlier cases still listen, and would ask about their set-ups.
  localStorage.clear()
  // Browsers send this event only to other windows, so clearing the storage here has to be
  // announced by hand.
  window.dispatchEvent(new StorageEvent('storage', { storageArea: localStorage }))
})

/** Leaves a record of a set-up that was begun here in order to pay the open invoice. */
function agreeToPay(mandateId: string) {
  // The record counts for its own mandate only. With another id the return is treated as one that
  // nobody here agreed to.
  const order = { flow: 'past-due', teamId: 'anna' }
  const record = { order, mandateId, key: 'k', userId: '', state: 'away', at: Date.now() }
  localStorage.setItem('tavro.billing.payments', JSON.stringify([record]))
}

async function comeBack(
  answers: (object | number)[],
  { mayManage = true, address = RETURN, endsAt = CLEAN } = {},
) {
  const said: string[] = []
  for (const tone of ['success', 'info', 'error'] as const) {
    // Replaces the toast and notes its tone along with its text, so one list shows both what was
    // said and in which order.
    vi.spyOn(toast, tone).mockImplementation((text) => String(said.push(`${tone}: ${text}`)))
  }
  agreeToPay('m1')
  const page = await runOnPage(() => useSetupMandateReturn(undefined, mayManage), {
    address,
    // Each request takes the next answer, so the list must hold as many as the case is meant to
    // cause.
    answer: () => answers.shift()!,
  })
  // The address is cleaned after the notice, so waiting for it covers both. The long limit leaves
  // time for repeated tries on the real clock.
  await vi.waitFor(() => expect(page.router.currentRoute.value.fullPath).toBe(endsAt), 20_000)
  return { ...page, said }
}

it.each([
  [retried('SUCCEEDED'), /^success: Payment received/],
  [retried('PROCESSING'), /^info: Your payment is still being finalized/],
  [retried('REQUIRES_ACTION'), /^info: Your bank requires/],
  [retried('FAILED'), /^error: Payment method saved, but the overdue invoice could not be paid: \w/],
  [{ mandate_status: 'PAYMENT_MANDATE_STATUS_PENDING' }, /^error: .* not complete yet/],
  [400, /^error/],
])('says what the answer %j means, and cleans the address', async (answer, notice) => {
  const { said, calls } = await comeBack([answer])
  expect(said).toEqual([expect.stringMatching(notice)])
  expect(calls).toMatchObject([{ team: 'anna', body: { set_as_default: true, retry_open_invoice: true } }])
})

it('confirms the same mandate again after a passing failure, but not for an address seen again', async () => {
  const { said, calls, router } = await comeBack([503, SAVED])
  // The 503 was followed by a second request for the same mandate. Opening the address again must
  // not add a third, since this page has already handled that mandate.
  await router.push(RETURN)
  expect(calls.map(({ path }) => path)).toEqual(
    Array(2).fill('/finance/payment-methods/setup-sessions/m1:confirm'),
  )
  expect(said).toEqual(['success: Payment method saved.'])
})

it('asks about a set-up at every return to the window until it is done', async () => {
  const pending = { mandate_status: 'PAYMENT_MANDATE_STATUS_PENDING' }
  const { said, calls, isShown } = await comeBack([pending, pending, 503, retried('SUCCEEDED')])
  // The page is hidden before the looks begin, so the asking must go on without it.
  isShown.value = false
  for (let look = 1; look <= 4; look++) {
    window.dispatchEvent(new Event('focus'))
    await flushPromises()
  }
  expect(said).toEqual([
    expect.stringMatching(/^error: .* not complete yet/),
    expect.stringMatching(/^success: Payment received/),
  ])
  // One request came from the return itself, so the four looks together send three: once the
  // payment is received, there is nothing left to ask. The pending and 503 answers along the way
  // add no notice.
  expect(calls.map(({ body }) => body)).toEqual(
    Array(4).fill({ set_as_default: true, retry_open_invoice: true }),
  )
})

it.each([true, false])('pays nothing on an address alone, and then as the answer says: %s', async (pays) => {
  agreeToPay('another')
  const { result, calls } = await runOnPage(useSetupMandateReturn, { address: RETURN, answer: () => SAVED })
  // While the question is open, no request has gone out, because the answer has to travel in its
  // body.
  expect([result.isAskingToPay.value, calls]).toEqual([true, []])
  result.answerToPay(pays)
  await vi.waitFor(() => expect(calls).toMatchObject([{ body: { retry_open_invoice: pays } }]), 20_000)
})

it('asks anew when the address of a payment that failed is opened again, and takes leaving for no', async () => {
  await comeBack([retried('FAILED')])
  const { result, calls, isShown } = await runOnPage(useSetupMandateReturn, {
    address: RETURN,
    answer: () => SAVED,
  })
  // The record planted for the first visit no longer counts as consent after the failed payment.
  expect([result.isAskingToPay.value, calls]).toEqual([true, []])
  isShown.value = false
  // Leaving answers no, yet the request is still sent: the method is saved without paying the
  // invoice.
  await vi.waitFor(() => expect(calls).toMatchObject([{ body: { retry_open_invoice: false } }]), 20_000)
})

it("drops a member's return without a word", async () => {
  // `comeBack` still waits for the clean address here, so the parameters go even though nothing is
  // confirmed.
  expect(await comeBack([SAVED], { mayManage: false })).toMatchObject({ said: [], calls: [] })
})

it('goes on to the plan for which the method was added', async () => {
  rememberPurchaseReturn('anna', 'pro')
  await comeBack([SAVED], { endsAt: '/plans?plan=pro' })
  expect(readPurchaseReturn()).toBeNull()
})

it('says that the card of a cancelled purchase is not saved, and asks nothing about it', async () => {
  // The replacement turns `SUCCESS_URL` into `CANCEL_URL`, which marks the return as one the payer
  // broke off.
  const address = `${RETURN.replace('SUCCESS', 'CANCEL')}&flow=subscription`
  const pending = { mandate_status: 'PAYMENT_MANDATE_STATUS_PENDING' }
  const { said } = await comeBack([pending], { address })
  expect(said).toEqual([expect.stringMatching(/^error: .* not complete yet/)])

  agreeToPay('another')
  const { result, calls } = await runOnPage(useSetupMandateReturn, { address, answer: () => pending })
  expect(result.isAskingToPay.value).toBe(false)
  // Without consent for this mandate, a cancelled return is confirmed with paying switched off
  // instead of raising the question.
  expect(calls).toMatchObject([{ body: { retry_open_invoice: false } }])
})
