/*
 * Plays the desktop side of an update and checks what the chip shows and does in each state. The
 * bridge hands its two callbacks to the test, which can thus report a state or answer the first
 * question whenever it likes. The states must come in this order, since one mounted chip goes
 * through them all.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import { DesktopUpdatesKey } from '@/lib/desktop-shell'
import UpdateChip from './update-chip.vue'

it('follows an update from its download to the restart, and drops a first answer that comes late', async () => {
  await i18nReady
  let report: (state: object) => void = () => {}
  let answer: (state: object) => void = () => {}
  const bridge = {
    install: vi.fn(),
    // The promise stays open until the test calls answer, which lets a report overtake it.
    getState: () => new Promise((resolve) => (answer = resolve)),
    onStateChanged(listener: typeof report) {
      report = listener
      return () => {}
    },
  }
  const routes = [
    { path: '/', component: {} },
    { name: 'about', path: '/about', component: {} },
  ]
  const router = createRouter({ history: createMemoryHistory(), routes })
  const chip = mount(UpdateChip, {
    global: { plugins: [i18n, router], provide: { [DesktopUpdatesKey as symbol]: bridge } },
  })
  expect(chip.find('button').exists()).toBe(false)

  // The report comes first and the older "idle" after it; if the late answer won, the progress
  // would vanish.
  report({ status: 'downloading', progress: 42 })
  answer({ status: 'idle' })
  await flushPromises()
  expect(chip.text()).toBe('42%')
  await chip.get('button').trigger('click')
  await flushPromises()
  // During the download a click leads to the page about updates and must not install anything.
  expect([router.currentRoute.value.fullPath, bridge.install.mock.calls.length]).toEqual([
    '/about?updates=1',
    0,
  ])

  report({ status: 'downloaded' })
  await flushPromises()
  await chip.get('button').trigger('click')
  expect(bridge.install).toHaveBeenCalledOnce()
  report({ status: 'installing' })
  await flushPromises()
  expect(chip.get('button').element.disabled).toBe(true)
})
