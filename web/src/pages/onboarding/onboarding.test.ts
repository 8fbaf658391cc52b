import { PiniaColada } from '@pinia/colada'
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import Onboarding from './index.vue'

enableAutoUnmount(afterEach)
afterEach(() => vi.unstubAllGlobals())

it('leaves the wizard of a team when another window switches to another one', async () => {
  vi.stubGlobal('fetch', async () => new Response('{"status":"READY"}'))
  const leave = vi.spyOn(window.location, 'replace').mockImplementation(() => {})
  currentTeamId.value = 'new'
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/', component: Onboarding }],
  })
  mount(Onboarding, { shallow: true, global: { plugins: [createPinia(), PiniaColada, i18n, router] } })
  await nextTick()
  expect(leave).not.toHaveBeenCalled()
  currentTeamId.value = 'former'
  await nextTick()
  expect(leave).toHaveBeenCalledWith('/')
})
