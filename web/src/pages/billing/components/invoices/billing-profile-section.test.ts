import { PiniaColada } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import BillingProfileSection from './billing-profile-section.vue'

it('edits the billing details that a colleague has saved since the page was opened', async () => {
  let legal_name = 'Old Ltd'
  vi.stubGlobal('fetch', async () => Response.json({ profile: { legal_name } }))
  currentTeamId.value = 'anna'
  await i18nReady
  const wrapper = mount(BillingProfileSection, { global: { plugins: [createPinia(), PiniaColada, i18n] } })
  await flushPromises()
  legal_name = 'New Ltd'
  vi.setSystemTime(Date.now() + 60_000)
  await wrapper.get('button').trigger('click')
  await flushPromises()
  expect(document.querySelector<HTMLInputElement>('[role=dialog] input')?.value).toBe('New Ltd')
  wrapper.unmount()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
