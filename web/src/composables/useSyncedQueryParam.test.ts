/*
 * Mounts two pages under a real router with memory history and checks how refs and address follow
 * each other. `openAt` builds a new router and page tree for each case, and the screens put their
 * refs into `values`, through which the cases read and write as a page would. `KeepAlive` leaves a
 * page's refs alive after it is left, so a hidden page can still try to write.
 */
import { mount } from '@vue/test-utils'
import { beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, h, KeepAlive, type Ref } from 'vue'
import { createMemoryHistory, createRouter, type Router, RouterView } from 'vue-router'
import { pageAddressOf } from '@/lib/page-address'
import { useSyncedQueryParam } from './useSyncedQueryParam'

/** What the screens bound to the address, by page. */
let values: Record<string, Ref<string>>
let router: Router
let guard: () => Promise<void>

const screen = (name: string, ...keys: string[]) =>
  defineComponent({
    name,
    setup() {
      for (const key of keys) values[`${name}.${key}`] = useSyncedQueryParam(key, 'first')
      return () => name
    },
  })

/** Settings pages stay mounted while another one is shown. */
async function openAt(address: string) {
  values = {}
  guard = () => Promise.resolve()
  router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/bots', component: screen('bots', 'tab', 'filter') },
      { path: '/providers', component: screen('providers', 'tab') },
    ],
  })
  pageAddressOf(router)
  const pages = mount(
    {
      render: () =>
        h(RouterView, null, {
          default: ({ Component }: never) => h(KeepAlive, () => Component && h(Component)),
        }),
    },
    { global: { plugins: [router] } },
  )
  // The wrapper looks up `guard` at each navigation, so a case can replace it without registering
  // another one.
  router.beforeEach(() => guard())
  await router.push(address)
  await vi.waitFor(() => expect(pages.text()).not.toBe(''))
}
const address = () => router.currentRoute.value.fullPath
const addressBecomes = (expected: string) => vi.waitFor(() => expect(address()).toBe(expected))
/**
 * Gives timers and promises time to run, for cases that expect the address to stay as it is and so
 * have no change to wait for.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5))

beforeEach(() => openAt('/bots?other=1&tab=files&tab=x'))

it('starts with the first value of the address, else the default, and writes nothing', async () => {
  expect(values['bots.tab']!.value).toBe('files')
  expect(values['bots.filter']!.value).toBe('first')
  await settled()
  expect(address()).toBe('/bots?other=1&tab=files&tab=x')
})

it('keeps both of two changes in one moment, and the latest of several', async () => {
  values['bots.tab']!.value = 'apps'
  values['bots.filter']!.value = 'first'
  // These turns let queued microtasks run, so the next change comes after the handling of the
  // first two may have begun.
  await Promise.resolve()
  await Promise.resolve()
  values['bots.tab']!.value = 'skills'
  // The written `tab` replaces both repeated values, the unrelated `other` stays, and `filter`
  // appears although it equals the default.
  await addressBecomes('/bots?other=1&tab=skills&filter=first')
  expect(values['bots.tab']!.value).toBe('skills')
})

it('follows the address, but keeps its value when the parameter goes', async () => {
  await router.push('/bots?tab=apps')
  expect(values['bots.tab']!.value).toBe('apps')
  await router.push('/bots')
  expect(values['bots.tab']!.value).toBe('apps')
})

it('leaves the address to the page that is shown', async () => {
  await router.push('/providers?tab=voice')
  // The ref exists only once the page has been set up, hence the optional access while waiting.
  await vi.waitFor(() => expect(values['providers.tab']?.value).toBe('voice'))
  expect(values['bots.tab']!.value).toBe('files')
  values['bots.tab']!.value = 'overview'
  await settled()
  expect(address()).toBe('/providers?tab=voice')

  // On return the address wins: `overview`, set while the page was hidden, gives way to `apps`.
  await router.push('/bots?tab=apps')
  await vi.waitFor(() => expect(values['bots.tab']!.value).toBe('apps'))
})

it('never stops a navigation that is on its way', async () => {
  // The promise holds the navigation open until `letPass` is called. A router drops a pending
  // navigation when another one starts, so a query write made in between could cancel the way to
  // the other page.
  let letPass = () => {}
  guard = () => new Promise((resolve) => (letPass = resolve))
  const leaving = router.push('/providers?tab=voice')
  await settled()
  values['bots.tab']!.value = 'overview'
  await settled()
  // Replaced before the first one is released, so that a later navigation isn't held as well.
  guard = () => Promise.resolve()
  letPass()
  await leaving
  await settled()
  expect(address()).toBe('/providers?tab=voice')
})
