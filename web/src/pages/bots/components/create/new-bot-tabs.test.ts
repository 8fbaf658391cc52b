import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { h, KeepAlive } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import { i18n } from '@/i18n'
import { useChatStore } from '@/store/chat-list'
import NewBotTabs from './new-bot-tabs.vue'

it.each([
  ['opens an imported bot', '/new', '/bots/kai'],
  ['leaves one where one has gone during the import', '/profile', '/profile'],
])('%s', async (_case, place, expected) => {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/new', component: NewBotTabs },
      { path: '/profile', component: { render: () => 'profile' } },
      { path: '/bots/:botName', name: 'bot-detail', component: { render: () => 'bot' } },
    ],
  })
  const pages = ({ Component }: never) => h(KeepAlive, () => Component && h(Component))
  await router.push('/new')
  const page = mount(
    { render: () => h(RouterView, null, { default: pages }) },
    {
      global: { plugins: [i18n, createPinia(), router], stubs: { NewBotForm: true, BotImportPanel: true } },
    },
  )
  vi.spyOn(useChatStore(), 'refreshBots').mockResolvedValue(undefined)
  const panel = page.getComponent({ name: 'BotImportPanel' })
  await router.push(place)
  panel.vm.$emit('imported', 'kai')
  await new Promise((resolve) => setTimeout(resolve))
  expect(router.currentRoute.value.path).toBe(expected)
})
