/*
 * Mounts the billing profile section with real plugins and a stubbed fetch, opens its dialog,
 * submits it and checks that a failed request leaves the dialog and its contents in place.
 */
import { PiniaColada } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import BillingProfileSection from './billing-profile-section.vue'

it('keeps the dialog with the billing details, and says why, when they could not be sent', async () => {
  vi.stubGlobal('fetch', async (_address: string, { method }: RequestInit = {}) => {
    // A TypeError is what fetch rejects with when the network fails. Other requests get the stored
    // profile.
    if (method === 'PUT') throw new TypeError('Failed to fetch')
    return Response.json({ profile: { legal_name: 'Harbour Ltd' } })
  })
  currentTeamId.value = 'anna'
  // The alert is compared with English text, so the messages have to be loaded first.
  await i18nReady
  const wrapper = mount(BillingProfileSection, { global: { plugins: [createPinia(), PiniaColada, i18n] } })
  await flushPromises()
  await wrapper.get('button').trigger('click')
  await flushPromises()
  // Searched in the whole document, which also finds a dialog rendered outside the wrapper.
  const name = document.querySelector<HTMLInputElement>('[role=dialog] input')!
  expect(name.value).toBe('Harbour Ltd')
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
  await vi.waitFor(() =>
    expect(document.querySelector('[role=alert]')?.textContent).toContain('Network connection failed'),
  )
  // The same input element must still be attached, so a dialog that was closed and opened again
  // would fail.
  expect([name.isConnected, name.value]).toEqual([true, 'Harbour Ltd'])
  wrapper.unmount()
  vi.unstubAllGlobals()
})
