/*
 * Scrolls the form for a new bot to 300, leaves it for another page and comes back. After the
 * providers page the place must be 300 again; after the list of bots it must be 0, because that
 * form counts as a new one.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { usePageScroll } from './usePageScroll'

it.each([
  ['keeps the place of a form that is still there', '/settings/providers', 300],
  ['begins at the top of the next new bot', '/settings/bots', 0],
])('%s', async (_case, between, expected) => {
  const component = { render: () => null }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/settings/bots', name: 'bots', component },
      { path: '/settings/bots/new', name: 'bot-new', component },
      { path: '/settings/providers', name: 'providers', component },
    ],
  })
  const scroller = document.createElement('div')
  // Gives the element a scrollTo that simply sets scrollTop, as no layout exists here.
  Object.assign(scroller, { scrollTo: ({ top }: { top: number }) => (scroller.scrollTop = top) })
  await router.push('/settings/bots/new')
  mount({ setup: () => usePageScroll(() => scroller), render: () => null }, { global: { plugins: [router] } })
  scroller.scrollTop = 300
  await router.push(between)
  await router.push('/settings/bots/new')
  // The scrolling waits for nextTick, which is over by the time this timeout fires.
  await new Promise((resolve) => setTimeout(resolve))
  expect(scroller.scrollTop).toBe(expected)
})
