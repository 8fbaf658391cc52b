import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n } from '@/i18n'
import CreateTeam from './create-team.vue'

afterEach(() => vi.unstubAllGlobals())

it('goes on with a new team though the list of teams can not be read after its creation', async () => {
  vi.stubGlobal('fetch', async (path: string, { method }: RequestInit = {}) => {
    if (path.endsWith('/users/me')) return new Response('{}')
    if (method === 'POST') return new Response('{"team":{"team_id":"t1","name":"Harbour","slug":"harbour"}}')
    return new Response('{}', { status: 500 })
  })
  const page = (name: string) => ({ path: `/${name}`, name, component: CreateTeam })
  const router = createRouter({
    history: createMemoryHistory('/create-team'),
    routes: ['create-team', 'team-provisioning'].map(page),
  })
  await router.push('/create-team')
  const plugins = [createPinia(), i18n, router]
  const wrapper = mount(CreateTeam, { global: { plugins, stubs: { DotMatrixBg: true } } })
  await wrapper.get('input').setValue('Harbour')
  await wrapper.get('form').trigger('submit')
  await vi.waitFor(() => expect(router.currentRoute.value.name).toBe('team-provisioning'), 3000)
  wrapper.unmount()
})
