/*
 * Mounts the browser pane on a workspace store and an API client that never answers, to check that
 * a new address is requested without waiting for the connection before it.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { setupApiClient } from '@/lib/api-client'
import { createTestChat, createTestPinia, freshWindow } from '@/store/workspace-tabs/workspace-tabs.fixtures'
import BrowserPane from './browser-pane.vue'

enableAutoUnmount(afterEach)
// Returning the promise makes Vitest wait for the messages before each test.
beforeEach(() => i18nReady)

async function setUp() {
  freshWindow()
  const ports: number[] = []
  setupApiClient({
    async fetch(input) {
      ports.push((await (input as Request).json()).port)
      // Never settles, so the pane stays connecting for the whole test, and the port is recorded
      // before that.
      return new Promise<Response>(() => {})
    },
  })
  const world = createTestChat()
  const { pinia, store } = createTestPinia(world)
  store.mountWorkspace()
  store.openBrowser()
  async function openPane() {
    const props = { botId: 'mira', tabId: 'browser:1', active: true }
    const pane = mount(BrowserPane, { props, global: { plugins: [pinia, i18n] }, attachTo: document.body })
    await flushPromises()
    return { pane, field: pane.get('input') }
  }
  return { world, store, ports, openPane }
}

/** The browser submits a form by Enter unless its submit button is disabled. */
async function pressEnter(field: HTMLInputElement) {
  const submit = field.form!.querySelector<HTMLButtonElement>('[type=submit]')
  if (!submit?.disabled) field.form!.requestSubmit()
  await flushPromises()
}

it('goes to an address that is entered while another one still connects', async () => {
  const { ports, openPane } = await setUp()
  const { field } = await openPane()
  await field.setValue('3000')
  await pressEnter(field.element)
  // 5173 is what the pane asks for by itself on opening. 3000 follows only if the submit button
  // stays enabled while that request hangs.
  expect(ports).toEqual([5173, 3000])
})
