import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import { DesktopServerManagedKey, DesktopShellKey } from '@/lib/desktop-shell'
import { createPatientGuard } from '@/router-guards/patient-guard'
import ServerWait from './index.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it.each([
  ['leads', false, '/connect'],
  ['does not lead, when the server is fixed,', true, '/'],
])('%s from a first start without an answer to the choice of server', async (_name, isManaged, path) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await i18nReady
  const component = { render: () => null }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', component },
      { path: '/connect', name: 'ConnectServer', component },
    ],
  })
  const failure = { status: 502 }
  router.beforeEach(
    createPatientGuard((to) => (to.path === '/connect' ? Promise.resolve(true) : Promise.reject(failure))),
  )
  const wrapper = mount(ServerWait, {
    props: { failure },
    global: {
      plugins: [i18n, router],
      provide: { [DesktopShellKey]: true, [DesktopServerManagedKey]: isManaged },
    },
  })
  await vi.advanceTimersByTimeAsync(3000)
  expect(wrapper.text()).toContain('The server could not be reached')
  const choice = wrapper.findAll('button').find((button) => button.text() === 'Server Connection')
  expect(choice === undefined).toBe(isManaged)
  await choice?.trigger('click')
  await flushPromises()
  expect(router.currentRoute.value.path).toBe(path)
})
