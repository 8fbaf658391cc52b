/*
 * Checks where the router stands after a bot is imported or deleted, both when the user stays on
 * the bot's page and when they have moved on. `openMira` mounts a small app with two routes, whose
 * detail page sets up the composable; the tests then navigate, call its handlers and compare the
 * final path.
 */
import { PiniaColada } from '@pinia/colada'
import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { h, KeepAlive } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import { i18n } from '@/i18n'
import { useChatStore } from '@/store/chat-list'
import { useBotMoves } from './useBotMoves'

/**
 * `vi.mock` is hoisted above the imports, so the mock that its factory uses has to be hoisted too.
 */
const deleteBotsById = vi.hoisted(() => vi.fn(async () => ({})))
vi.mock('@tavro/sdk', async (original) => ({
  ...(await original<object>()),
  deleteBotsById,
  // The import handler gets only an id and finds the name here, so `id-of-kai` leads to
  // `/bots/kai`.
  getBots: async () => ({ data: { items: [{ id: 'id-of-kai', name: 'kai' }] } }),
}))

async function openMira() {
  let moves!: ReturnType<typeof useBotMoves>
  const setup = () => {
    moves ??= useBotMoves('id-of-mira')
    return () => 'bot'
  }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/bots', name: 'bots', component: { render: () => 'bots' } },
      { path: '/bots/:botName', name: 'bot-detail', component: { setup } },
    ],
  })
  await router.push('/bots/mira')
  // KeepAlive deactivates the detail page on the way to `/bots` instead of unmounting it, so
  // `moves` still belongs to a living component.
  const pages = ({ Component }: never) => h(KeepAlive, () => Component && h(Component))
  mount(
    { render: () => h(RouterView, null, { default: pages }) },
    { global: { plugins: [i18n, createPinia(), PiniaColada, router] } },
  )
  vi.spyOn(useChatStore(), 'refreshBots').mockResolvedValue(undefined)
  return { moves, router }
}

it.each([
  ['opens a bot that was imported', '/bots/mira', '/bots/kai'],
  ['stays where one has gone during the import', '/bots', '/bots'],
])('%s', async (_case, place, expected) => {
  const { moves, router } = await openMira()
  await router.push(place)
  await moves.handleBackupImported('id-of-kai')
  expect(router.currentRoute.value.path).toBe(expected)
})

it("leaves a deleted bot's page, but not that of another bot", async () => {
  const { moves, router } = await openMira()
  // The user leaves while the deletion runs, so the path differs from the one noted at its start
  // and the handler doesn't navigate.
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
