import { PiniaColada } from '@pinia/colada'
import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n } from '@/i18n'
import { useChatStore } from '@/store/chat-list'
import { useBotMoves } from './useBotMoves'

const deleteBotsById = vi.hoisted(() => vi.fn(async () => ({})))
vi.mock('@tavro/sdk', async (original) => ({ ...(await original<object>()), deleteBotsById }))

it("leaves a deleted bot's page, but not that of another bot", async () => {
  const component = { render: () => null }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/bots', name: 'bots', component },
      { path: '/bots/:botName', name: 'bot-detail', component },
    ],
  })
  await router.push('/bots/mira')
  let moves!: ReturnType<typeof useBotMoves>
  const setup = () => {
    moves = useBotMoves('id-of-mira')
    return () => null
  }
  mount({ setup }, { global: { plugins: [i18n, createPinia(), PiniaColada, router] } })
  vi.spyOn(useChatStore(), 'refreshBots').mockResolvedValue(undefined)

  deleteBotsById.mockImplementationOnce(async () => {
    await router.push('/bots/kai')
    return {}
  })
  await moves.handleDeleteBot()
  expect(router.currentRoute.value.path).toBe('/bots/kai')

  await router.push('/bots/mira')
  await moves.handleDeleteBot()
  expect(router.currentRoute.value.path).toBe('/bots')
})
