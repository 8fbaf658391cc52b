import { PiniaColada } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { createRouter, createWebHistory } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import InvoiceDocument from './invoice-document.vue'

it('leads back to the same rows of the list also after a reload', async () => {
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 404 }))
  history.replaceState({ back: '/settings/billing?page=2', current: '/invoice', position: 1 }, '', '/invoice')
  const router = createRouter({
    history: createWebHistory(),
    routes: [
      { path: '/invoice', component: InvoiceDocument },
      { path: '/settings/billing', name: 'billing', component: { render: () => null } },
      { path: '/:path(.*)', component: { render: () => null } },
    ],
  })
  await Promise.all([router.push('/invoice'), i18nReady])
  const wrapper = mount(InvoiceDocument, { global: { plugins: [createPinia(), PiniaColada, i18n, router] } })
  await flushPromises()
  await wrapper.get('button').trigger('click')
  await flushPromises()
  expect(router.currentRoute.value.fullPath).toBe('/settings/billing?page=2')
  wrapper.unmount()
  vi.unstubAllGlobals()
})
