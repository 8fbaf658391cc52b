import { PiniaColada } from '@pinia/colada'
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import Onboarding from './index.vue'

enableAutoUnmount(afterEach)
afterEach(() => vi.unstubAllGlobals())

it('leaves the wizard of a team when another window switches to another one, without loading the page anew', async () => {
  vi.stubGlobal('fetch', async () => new Response('{"status":"READY"}'))
  const reload = vi.spyOn(window.location, 'replace').mockImplementation(() => {})
  currentTeamId.value = 'new'
  const router = createRouter({
    history: createMemoryHistory('/onboarding'),
    routes: [
      { path: '/onboarding', name: 'onboarding', component: Onboarding },
      { path: '/', component: { render: () => null } },
    ],
  })
  await router.push('/onboarding')
  mount(Onboarding, { shallow: true, global: { plugins: [createPinia(), PiniaColada, i18n, router] } })
  currentTeamId.value = 'former'
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/'))
  expect(reload).not.toHaveBeenCalled()
})
