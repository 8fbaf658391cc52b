import { expect, it } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter, type Router } from 'vue-router'
import { installBackHistory, usePreviousRoute } from './useBackNavigation'

const settled = (router: Router) => new Promise((resolve) => router.afterEach(() => setTimeout(resolve)))

it('names the page that "back" leads to, also after a step back', async () => {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:page', component: {} }],
  })
  installBackHistory(router)
  const app = createApp({}).use(router)
  const previous = () => app.runWithContext(() => usePreviousRoute().value?.path)

  await router.push('/a')
  expect(previous()).toBeUndefined()
  await router.push('/b')
  await router.push('/c')
  expect(previous()).toBe('/b')

  router.back()
  await settled(router)
  expect(router.currentRoute.value.path).toBe('/b')
  expect(previous()).toBe('/a')

  await router.replace('/d')
  expect(previous()).toBe('/a')
})
