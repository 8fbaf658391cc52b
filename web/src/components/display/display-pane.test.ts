/*
 * Mounts a display pane and checks that its element matches the overlay marker while the pane is
 * in full screen, and not before or after.
 */
import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { setupApiClient } from '@/lib/api-client'
import DisplayPane from './display-pane.vue'

it('covers the browser previews of the desktop shell, too, while it fills the window', async () => {
  await i18nReady
  // These requests never settle, so no answer from a server can change the pane during the test.
  setupApiClient({ fetch: () => new Promise<Response>(() => {}) })
  const props = { botId: 'mira', tabId: 'display:1', active: true }
  const pane = mount(DisplayPane, { props, global: { plugins: [createPinia(), i18n] } })
  const covers = () => pane.element.matches('[data-desktop-preview-overlay]')
  const fullscreen = pane.get('button[aria-label$="full screen"]')
  expect(covers()).toBe(false)
  await fullscreen.trigger('click')
  expect(covers()).toBe(true)
  await fullscreen.trigger('click')
  expect(covers()).toBe(false)
})
