/*
 * Runs a real router on a memory history and checks which page counts as the previous one after
 * pushes, replacements and steps back. The history has to be installed before the first push, or
 * the recorded entries would not match the position. `runWithContext` supplies the router to the
 * composables outside a component.
 */
import { expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter, type RouteLocationNormalized, type Router } from 'vue-router'
import { i18n } from '@/i18n'
import { installBackHistory, useBackAffordance, usePreviousRoute } from './useBackNavigation'

/**
 * `router.back()` returns before the navigation is done. The timeout lets the remaining hooks run
 * first.
 */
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

  // A replacement stays at the same position, so "/a" is still the entry below it.
  await router.replace('/d')
  expect(previous()).toBe('/a')
})

it.each([
  ['redirects', '/x', '/x'],
  ['refuses', false, '/c'],
])('keeps its place when a guard %s a step back', async (_, verdict, shown) => {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:page', component: {} }],
  })
  installBackHistory(router)
  const app = createApp({}).use(router)
  const previous = () => app.runWithContext(() => usePreviousRoute().value?.path)
  for (const path of ['/a', '/b', '/c']) await router.push(path)

  // Starting at "/c", the step back lands on "/b". A redirect then pushes "/x" above "/b", while a
  // refusal makes the router step forward to "/c" again. In both cases "/b" must be the previous
  // page.
  const removeGuard = router.beforeEach((to) => (to.path === '/b' ? verdict : true))
  router.back()
  await settled(router)
  removeGuard()
  // Changing only the query runs the hooks again, which recomputes the previous page from the
  // recorded position.
  await router.replace({ query: { again: 1 } })
  expect([router.currentRoute.value.path, previous()]).toEqual([shown, '/b'])

  router.back()
  await settled(router)
  expect([router.currentRoute.value.path, previous()]).toEqual(['/b', '/a'])
})

// After a single push there is no previous page, so label and target both come from the fallback.
it.each([
  [{ breadcrumb: (route: RouteLocationNormalized) => `Bot ${String(route.params.page)}` }, 'Bot plans'],
  [{}, 'Back'],
])('names the fallback of a cold start with %o', async (meta, label) => {
  i18n.global.setLocaleMessage('en', { common: { back: 'Back' } })
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:page', component: {}, meta }],
  })
  installBackHistory(router)
  const app = createApp({}).use(router)
  await router.push('/home')
  const { label: shown, onBack } = app.runWithContext(() => useBackAffordance('/plans'))
  expect(shown.value).toBe(label)
  onBack()
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/plans'))
})
