/*
 * Mounts the payment method dialog inside a kept-alive parent, answers its requests from a small
 * table, and walks it to the step where the bank must verify the overdue payment. Then each case
 * leaves in its own way, by hiding the page or by switching the team. Either way exactly one info
 * toast must say that the payment is still being processed.
 */
import { PiniaColada } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, onTestFinished, vi } from 'vitest'
import { defineComponent, h, KeepAlive, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import PaymentMethodSetupDialog from '@/components/billing/payment-method-setup-dialog.vue'

const checkout = { mount_kind: 'STRIPE_PAYMENT_ELEMENT' }
/**
 * Looked up by the end of the request's path, first match first. A path that matches no entry gets
 * an empty object.
 */
const ANSWERS = {
  '/options': { providers: [{ provider_code: 'card', supports_mit: true }] },
  '/setup-sessions': { mandate_id: 'm1', checkout },
  ':confirm': { retry_intent: { status: 'PAYMENT_INTENT_STATUS_REQUIRES_ACTION', checkout } },
}

/** The provider's form, which never stops waiting for the bank. */
const PaymentCheckoutMount = defineComponent({
  emits: ['succeeded'],
  setup(_props, { expose }) {
    // Exposed so that a parent holding a ref to the form can read it. It stays true, so the form
    // is still busy at the moment of leaving.
    expose({ submitting: true })
    return () => h('div')
  },
})

it.each(['page', 'team'])('says that a payment may still go through when its %s is left', async (left) => {
  vi.stubGlobal('fetch', async (address: string) => {
    const { pathname } = new URL(address, location.href)
    return Response.json(Object.entries(ANSWERS).find(([end]) => pathname.endsWith(end))?.[1] ?? {})
  })
  const info = vi.spyOn(toast, 'info')
  currentTeamId.value = 'anna'
  await i18nReady
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:all(.*)', component: {} }],
  })
  const isShown = ref(true)
  const dialog = () => h(PaymentMethodSetupDialog, { open: true, retryOpenInvoice: true })
  // Under KeepAlive, rendering null deactivates the dialog instead of unmounting it, which is what
  // the 'page' case depends on.
  const wrapper = mount(() => h(KeepAlive, () => (isShown.value ? dialog() : null)), {
    attachTo: document.body,
    global: { plugins: [createPinia(), PiniaColada, i18n, router], stubs: { PaymentCheckoutMount } },
  })
  onTestFinished(() => {
    wrapper.unmount()
    info.mockRestore()
    vi.unstubAllGlobals()
  })
  const patiently = { timeout: 10_000 }
  const submit = await vi.waitUntil(
    () => document.querySelector<HTMLElement>('[data-setup-submit]'),
    patiently,
  )
  submit.click()
  const form = await vi.waitFor(() => wrapper.getComponent(PaymentCheckoutMount), patiently)
  // This success is the card's. The confirm answer then requires action, which brings up the
  // verification title awaited below.
  form.vm.$emit('succeeded')
  await expect
    .poll(() => document.body.textContent, patiently)
    .toContain(i18n.global.t('billing.pastDue.verifyTitle'))

  if (left === 'page') isShown.value = false
  else currentTeamId.value = 'ben'
  await flushPromises()
  expect(info.mock.calls.map(([text]) => text)).toEqual([
    i18n.global.t('billing.checkoutReturn.stillProcessing'),
  ])
})
