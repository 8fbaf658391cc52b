/*
 * Opens the invoice page on a real router with a stubbed `fetch`, then presses the button that
 * brings up the dialog with the buyer's details. The cases change the data or the team around that
 * click and check what the dialog shows. The page is mounted outside the document, so what
 * `document.querySelector` finds has been rendered out of the page's own tree.
 */
import { PiniaColada } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createRouter, createWebHistory } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import InvoiceDocument from './invoice-document.vue'

/**
 * `answer` runs for each request, so a case can change what the server says between two reads.
 */
async function openInvoice(answer: (url: string) => Response) {
  vi.stubGlobal('fetch', async (url: string) => answer(url))
  const router = createRouter({
    history: createWebHistory(),
    routes: [
      { path: '/invoice/:invoiceNo', component: InvoiceDocument },
      { path: '/:path(.*)', component: { render: () => null } },
    ],
  })
  // The navigation must be over before mounting, so that the invoice number is in the route at the
  // first render.
  await Promise.all([router.push('/invoice/INV-1'), i18nReady])
  const wrapper = mount(InvoiceDocument, { global: { plugins: [createPinia(), PiniaColada, i18n, router] } })
  onTestFinished(() => {
    wrapper.unmount()
    vi.unstubAllGlobals()
  })
  await flushPromises()
  return { router, wrapper }
}

it("edits the buyer's details that a colleague has saved since the invoice was opened", async () => {
  currentTeamId.value = 'anna'
  let name = 'Old Ltd'
  const { wrapper } = await openInvoice(() =>
    Response.json({ invoice: { invoice_no: 'INV-1', billing_address: { name } } }),
  )
  name = 'New Ltd'
  // The button is found by its place, second from the end, so adding or moving buttons at the
  // bottom of the page changes what this clicks.
  await wrapper.findAll('button').at(-2)!.trigger('click')
  await flushPromises()
  expect(document.querySelector<HTMLInputElement>('[role=dialog] input')?.value).toBe('New Ltd')
})

it("doesn't go on with another team's invoice of the same number once the team has changed", async () => {
  currentTeamId.value = 'anna'
  const { wrapper } = await openInvoice(() => Response.json({ invoice: { invoice_no: 'INV-1' } }))
  await wrapper.findAll('button').at(-2)!.trigger('click')
  await flushPromises()
  expect(document.querySelector('[role=dialog]')).not.toBeNull()
  currentTeamId.value = 'bert'
  await flushPromises()
  // Both teams get the same answer, so the number stays on screen and only the closed dialog shows
  // that the change was noticed.
  expect(wrapper.text()).toContain('INV-1')
  expect(document.querySelector('[role=dialog]')).toBeNull()
})

// The box starts ticked when saving the invoice's details to the team would replace nothing
// different: the names are equal or there is no profile. With 'New Ltd' against 'Old Ltd' it
// starts clear.
it.for([
  { team: 'has the same details', profile: { legal_name: 'Old Ltd' }, isTicked: true },
  { team: 'has newer details', profile: { legal_name: 'New Ltd' }, isTicked: false },
  { team: 'has none', profile: null, isTicked: true },
])("offers an invoice's details as the team's when it $team: $isTicked", async ({ profile, isTicked }) => {
  currentTeamId.value = 'anna'
  const invoice = { invoice_no: 'INV-1', billing_address: { name: 'Old Ltd' } }
  const { wrapper } = await openInvoice((url) =>
    Response.json(url.endsWith('/billing-profile') ? { profile } : { invoice }),
  )
  await wrapper.findAll('button').at(-2)!.trigger('click')
  await flushPromises()
  expect(document.querySelector('[role=checkbox]')?.getAttribute('aria-checked')).toBe(String(isTicked))
})
