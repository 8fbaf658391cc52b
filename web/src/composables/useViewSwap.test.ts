/*
 * Mounts a page with a routed list and detail under a memory router, and checks that view,
 * selection and address agree. `openAt` can start with a list that is still loading, which
 * `finishLoading` then completes. `state` takes the view, its direction, the selection and the
 * address together, and `becomes` waits until the given part of them holds, since navigation and
 * effects settle later.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import { useRoutedViewSwap, useViewSwap } from './useViewSwap'

/** A page with a list of providers, of which the address may name one. */
async function openAt(address: string, { loaded = true } = {}) {
  // The empty string stands for an item that has no value for the address and so can't be opened.
  const items = ref(loaded ? ['openai', 'local', ''] : [])
  const isReady = ref(loaded)
  const selected = ref<string>()
  let swap!: ReturnType<typeof useRoutedViewSwap<string>>
  const Providers = defineComponent(() => {
    swap = useRoutedViewSwap<string>({
      key: 'provider',
      items: () => items.value,
      selected: () => selected.value,
      select: (item) => (selected.value = item),
      getRouteValue: (item) => item,
      // Loading and readiness are opposites here, so the source is settled exactly when `isReady`
      // turns true.
      isLoading: () => !isReady.value,
      isReady: () => isReady.value,
    })
    return () => swap.view.value
  })
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:page', component: Providers }],
  })
  const wrapper = mount({ render: () => h(RouterView) }, { global: { plugins: [router] } })
  await router.push(address)
  await vi.waitFor(() => expect(wrapper.text()).not.toBe(''))
  const state = () => ({
    view: swap.view.value,
    direction: swap.direction.value,
    selected: selected.value,
    address: router.currentRoute.value.fullPath,
  })
  const becomes = (expected: Partial<ReturnType<typeof state>>) =>
    vi.waitFor(() => expect(state()).toMatchObject(expected))
  const finishLoading = () => {
    items.value = ['openai']
    isReady.value = true
  }
  return { swap, router, becomes, state, finishLoading }
}

it('opens on the item that the address names, and returns to the list without the parameter', async () => {
  const { router, becomes } = await openAt('/providers?provider=local')
  await becomes({ view: 'detail', selected: 'local' })
  // The page's own entry in the sidebar.
  await router.push('/providers')
  // The push added a history entry, so going back afterwards returns to the address that names
  // `local`.
  await becomes({ view: 'list', direction: 'back', selected: undefined })
  router.back()
  await becomes({ view: 'detail', direction: 'forward', selected: 'local' })
})

it('waits for the list before it gives up an unknown item', async () => {
  const { becomes, finishLoading } = await openAt('/providers?provider=gone&tab=a', { loaded: false })
  // The detail view is open with nothing selected yet, because the address names an item that the
  // list can't confirm while it loads.
  await becomes({ view: 'detail' })
  finishLoading()
  // The settled list lacks `gone`, so the page returns to the list and removes its own parameter
  // only; `tab` stays.
  await becomes({ view: 'list', address: '/providers?tab=a' })
})

it('keeps an opened item in the address, and lets go of it at once', async () => {
  const { swap, becomes, state } = await openAt('/providers')
  // `openDetail` returns before it selects anything, as the item's address value is empty.
  swap.openDetail('')
  expect(state().view).toBe('list')
  swap.openDetail('openai')
  await becomes({ view: 'detail', selected: 'openai', address: '/providers?provider=openai' })
  swap.backToList()
  // One microtask lets a queued effect run while the address may still name `openai`. It must not
  // select the item again from there.
  await Promise.resolve()
  expect(state()).toMatchObject({ view: 'list', selected: undefined })
  await becomes({ selected: undefined, address: '/providers' })
})

it('takes a repeated parameter for none, and needs no address without a key', async () => {
  // A repeated parameter arrives as an array, not as text, so no item is named.
  const { becomes } = await openAt('/providers?provider=openai&provider=local')
  await becomes({ view: 'list' })
  // Called outside any component: without a key the address isn't consulted, so no router is
  // needed.
  const swap = useViewSwap()
  swap.openDetail()
  expect(swap.view.value).toBe('detail')
  swap.backToList()
  expect([swap.view.value, swap.direction.value]).toEqual(['list', 'back'])
})
