import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import PaymentCheckoutMount from './PaymentCheckoutMount.vue'

const confirmPayment = vi.hoisted(() => vi.fn(() => Promise.resolve({})))
vi.mock('@/components/payment/provider-kits', () => ({
  loadStripe: async () => ({
    elements: () => ({
      create: () => ({ on: (name: string, handle: () => void) => name === 'ready' && handle(), mount() {} }),
      submit: async () => ({}),
    }),
    confirmPayment,
  }),
}))

it('names the team in the address to which the bank sends the payer back', async () => {
  await i18nReady
  currentTeamId.value = 'anna'
  const descriptor = { mount_kind: 'STRIPE_PAYMENT_ELEMENT', publishable_key: 'p', client_secret: 's' }
  const wrapper = mount(PaymentCheckoutMount, {
    props: { descriptor, returnPath: '/settings/billing/return?intent_id=i' },
    global: { plugins: [i18n] },
  })
  await flushPromises()
  await wrapper.get('form').trigger('submit')
  await flushPromises()
  const return_url = expect.stringMatching(/\/return\?intent_id=i&team_id=anna$/)
  expect(confirmPayment).toHaveBeenCalledWith(expect.objectContaining({ confirmParams: { return_url } }))
  wrapper.unmount()
})
