import { PiniaColada } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import BillingProfileSection from './billing-profile-section.vue'

it('saves billing details though an answer is lost', async () => {
  const writes: unknown[] = []
  vi.stubGlobal('fetch', async (_address: string, { method }: RequestInit = {}) => {
    if (method === 'PUT' && writes.push(method) === 1) throw new TypeError('Failed to fetch')
    return Response.json({ profile: { legal_name: 'Harbour Ltd' } })
  })
  currentTeamId.value = 'anna'
  await i18nReady
  const wrapper = mount(BillingProfileSection, { global: { plugins: [createPinia(), PiniaColada, i18n] } })
  await flushPromises()
  await wrapper.get('button').trigger('click')
  await flushPromises()
  expect(document.querySelector<HTMLInputElement>('[role=dialog] input')?.value).toBe('Harbour Ltd')
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
  await vi.waitFor(() => expect(writes).toHaveLength(2))
  await flushPromises()
  expect(document.querySelector('[role=alert]')).toBeNull()
  wrapper.unmount()
  vi.unstubAllGlobals()
})
