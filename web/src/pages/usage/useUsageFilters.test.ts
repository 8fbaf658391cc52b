/*
 * Runs the filters inside a real router and a kept-alive page, then compares their values with the
 * address. The tests leave for the billing page and return by an address that may lack the
 * choices, with the clock or the time zone changed in between. Every test opens its own router
 * through openAt, which also replaces the shared filters.
 */
import { parseDate } from '@internationalized/date'
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { h, KeepAlive, nextTick } from 'vue'
import { createMemoryHistory, createRouter, type Router, RouterView } from 'vue-router'
import { useUsageFilters } from './useUsageFilters'

let filters: ReturnType<typeof useUsageFilters>
let router: Router

/** The settings keep the usage page while another one is shown. */
async function openAt(address: string) {
  const usage = {
    setup() {
      filters = useUsageFilters()
      return () => 'usage'
    },
  }
  router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/usage', component: usage },
      { path: '/billing', component: { render: () => 'billing' } },
    ],
  })
  // The address must be in place before mounting, because the filters read it during setup.
  await router.push(address)
  // KeepAlive reuses the page on return, so setup does not run again and the same filters go on.
  const pages = ({ Component }: never) => h(KeepAlive, () => Component && h(Component))
  mount({ render: () => h(RouterView, null, { default: pages }) }, { global: { plugins: [router] } })
}
async function visit(address: string) {
  await router.push(address)
  // Gives the view time to swap the pages, which activates the kept one.
  await nextTick()
}
const addressBecomes = (expected: string) =>
  vi.waitFor(() => expect(router.currentRoute.value.fullPath).toBe(expected))

// Only Date is faked; vi.waitFor still needs real timers. The clock starts an hour before
// midnight.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: new Date('2025-03-30T23:00:00') }))
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

// The default week moves on by a day, while chosen days stay. The chosen end of 31 March equals
// the default end before midnight, yet it must remain in the address.
it.each([
  ['/usage', '2025-03-25', '2025-04-01'],
  ['/usage?from=2025-03-01&to=2025-03-31', '2025-03-01', '2025-03-31'],
])('after midnight, %s has the days from %s before %s', async (address, from, to) => {
  await openAt(address)
  await visit('/billing')
  vi.setSystemTime(new Date('2025-03-31T08:00:00'))
  await visit('/usage')
  expect(filters.filter.value).toMatchObject({ from, to })
  await addressBecomes(address)
})

// At that moment it is 11:00 on 31 March in Tokyo, but still 19:00 on 30 March in Los Angeles.
it('has the days of the time zone that one has travelled to', async () => {
  vi.stubEnv('TZ', 'Asia/Tokyo')
  vi.setSystemTime('2025-03-31T02:00Z')
  await openAt('/usage')
  await visit('/billing')
  vi.stubEnv('TZ', 'America/Los_Angeles')
  await visit('/usage')
  expect(filters.today.value.toString()).toBe('2025-03-30')
})

it('names both ends of chosen days in the address', async () => {
  await openAt('/usage')
  filters.chooseRange({ start: parseDate('2025-03-01'), end: filters.today.value })
  await addressBecomes('/usage?from=2025-03-01&to=2025-03-31')
  await visit('/billing')
  await visit('/usage')
  await addressBecomes('/usage?from=2025-03-01&to=2025-03-31')
})

it('replaces a bot that only the page has chosen, once the list lacks it', async () => {
  await openAt('/usage')
  filters.proposeBot(['atlas', 'mira'], 'mira')
  await addressBecomes('/usage?bot=mira')
  // Another preference does not replace a bot that is still listed.
  filters.proposeBot(['atlas', 'mira'], 'atlas')
  expect(filters.bot.value).toBe('mira')
  filters.proposeBot(['atlas'], 'mira')
  await addressBecomes('/usage?bot=atlas')
  filters.proposeBot([], 'mira')
  await addressBecomes('/usage')

  // Here the bot comes from the address, so it counts as the user's choice and stays although the
  // list lacks it.
  await openAt('/usage?bot=mira')
  filters.proposeBot(['atlas'], undefined)
  expect(filters.bot.value).toBe('mira')
})
