/*
 * Drives the set-up flow the way a page would: `startSession` opens a session, and
 * `onMountSucceeded` reports that the mounted provider form is done. The `answer` functions play
 * the server, choosing by the end of the path. One case lets the confirm request fail and recovers
 * on focus; the others end the bank's verification badly and look for the matching message.
 */
import { toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { usePaymentMethodSetupFlow } from '@/components/payment/usePaymentMethodSetupFlow'
import { runOnPage } from '../billing-page.fixtures'

it('goes on with a card that was entered while the server could not be reached', async () => {
  const said = vi.spyOn(toast, 'success')
  let isReachable = false
  const { result: flow, calls } = await runOnPage(
    () => usePaymentMethodSetupFlow({ providers: [{ provider_code: 'card', supports_mit: true }] }),
    {
      answer({ path }) {
        if (!path.endsWith(':confirm'))
          return { mandate_id: 'm1', checkout: { mount_kind: 'STRIPE_SETUP_ELEMENT' } }
        // Evaluated at each request, so flipping the flag is enough to let the next confirm
        // through.
        return isReachable ? { mandate_status: 'PAYMENT_MANDATE_STATUS_ACTIVE' } : 503
      },
    },
  )
  await flow.startSession()
  await flow.onMountSucceeded()
  expect(flow.setupError).not.toBe('')

  isReachable = true
  // Nothing calls the flow again after the failure, so the success below can only come from this
  // event.
  window.dispatchEvent(new Event('focus'))
  await flushPromises()
  expect(said.mock.calls).toEqual([['Payment method saved.']])
  expect(calls.at(-1)).toMatchObject({ team: 'anna', body: { set_as_default: true } })
})

it.for([
  ['CANCELLED', 'Payment verification was not completed.'],
  ['FAILED', 'The payment was declined by the card issuer.'],
])("says what to do when the bank's verification of the overdue invoice is %s", async ([status, text]) => {
  const checkout = { mount_kind: 'STRIPE_PAYMENT_ELEMENT' }
  const { result: flow } = await runOnPage(
    () => usePaymentMethodSetupFlow({ providers: [{ provider_code: 'card', supports_mit: true }] }),
    {
      answer({ path }) {
        if (path.endsWith('/i1')) return { intent: { status: `PAYMENT_INTENT_STATUS_${status}` } }
        const retry_intent = { intent_id: 'i1', status: 'PAYMENT_INTENT_STATUS_REQUIRES_ACTION', checkout }
        return path.endsWith(':confirm') ? { retry_intent } : { mandate_id: 'm1', checkout }
      },
    },
  )
  await flow.startSession()
  await flow.onMountSucceeded()
  expect(flow.step).toBe('retry-action')
  // The first success confirmed the card and led to the bank's step. This second one ends that
  // step, after which the intent's own status decides the message.
  await flow.onMountSucceeded()
  expect(flow.setupError).toContain(text)
})
