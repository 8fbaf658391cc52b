import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import { DesktopShellKey } from '@/lib/desktop-shell'
import Login from './login.vue'

vi.mock('@/components/saas-page-shell/dot-matrix-bg/index.vue', () => ({ default: { render: () => null } }))
afterEach(() => vi.unstubAllGlobals())

it('leads to the choice of another server', async () => {
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 401 }))
  await i18nReady
  const component = { render: () => null }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/login', name: 'login', component },
      { path: '/connect', name: 'ConnectServer', component },
    ],
  })
  await router.push('/login?return_to=/bot/mira')
  const plugins = [createPinia(), i18n, router]
  const page = mount(Login, { global: { plugins, provide: { [DesktopShellKey]: true } } })
  await vi.waitFor(() => expect(page.find('form').exists()).toBe(true))
  await page
    .findAll('button')
    .find((button) => button.text() === 'Server Connection')!
    .trigger('click')
  await vi.waitFor(() => expect(router.currentRoute.value.fullPath).toBe('/connect?returnTo=/bot/mira'))
})
