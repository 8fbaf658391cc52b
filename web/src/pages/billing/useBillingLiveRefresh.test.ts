/*
 * Counts how often the live refresh invalidates billing queries as a fake clock moves on.
 * `openPage` runs the composable on a page and spies on the query cache, and `readsOf` picks the
 * calls for one slice, the third part of a key such as billing, team, wallet. The cases vary
 * visibility, focus and activation.
 */
import { useQueryCache } from '@pinia/colada'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { runOnPage } from './billing-page.fixtures'
import { useBillingLiveRefresh } from './useBillingLiveRefresh'

beforeEach(() => {
  // Timeouts stay real, so helpers that wait on them still finish.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

async function openPage() {
  const isUnsettled = ref(false)
  const { result: invalidate, isShown } = await runOnPage(() => {
    useBillingLiveRefresh({ includeSubscriptionSlices: isUnsettled })
    return vi.spyOn(useQueryCache(), 'invalidateQueries')
  })
  const readsOf = (slice: string) =>
    invalidate.mock.calls.filter(([filter]) => filter?.key?.[2] === slice).length
  return { readsOf, isUnsettled, isShown }
}

function setVisibility(state: DocumentVisibilityState) {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state)
  document.dispatchEvent(new Event('visibilitychange'))
}

it('reads the subscriptions too only while a payment is unsettled', async () => {
  const { readsOf, isUnsettled } = await openPage()
  vi.advanceTimersByTime(10_000)
  isUnsettled.value = true
  vi.advanceTimersByTime(10_000)
  // The ticks fall at 10 and 20 seconds. Both read the wallet, but only the second finds the
  // payment unsettled.
  expect([readsOf('wallet'), readsOf('subscriptions')]).toEqual([2, 1])
})

it('reads nothing in a hidden window, and once on the return', async () => {
  const { readsOf } = await openPage()
  setVisibility('hidden')
  vi.advanceTimersByTime(3_600_000)
  expect(readsOf('wallet')).toBe(0)
  setVisibility('visible')
  vi.advanceTimersByTime(1500)
  window.dispatchEvent(new Event('focus'))
  vi.advanceTimersByTime(9999)
  // The one read comes from the return. The focus 1500 ms later is under the 2000 ms limit, so it
  // reads nothing but restarts the interval, and the next read is due a full 10000 ms after it.
  expect(readsOf('wallet')).toBe(1)
  vi.advanceTimersByTime(1)
  expect(readsOf('wallet')).toBe(2)
})

it('reads nothing behind another settings page', async () => {
  const { readsOf, isShown } = await openPage()
  isShown.value = false
  await nextTick()
  vi.advanceTimersByTime(60_000)
  window.dispatchEvent(new Event('focus'))
  expect(readsOf('wallet')).toBe(0)
})
