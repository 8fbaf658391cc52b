/*
 * Checks with fake timers how a navigation waits: when the wait becomes visible, what ends it, and
 * which failure leads to the sign-in page. The tests share `heldNavigation`, which a new
 * navigation resets.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RouteLocationNormalized } from 'vue-router'
import { createPatientGuard, heldNavigation } from './patient-guard'

const to = { fullPath: '/bot/mira' } as RouteLocationNormalized

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

it.each([{ status: 500 }, { status: 403 }, new TypeError('Failed to fetch')])(
  'asks again after %o, and says that it waits',
  async (failure) => {
    const decide = vi.fn().mockRejectedValue(failure)
    const decided = createPatientGuard(decide)(to)
    // The wait is shown after 1000 ms: 900 is still quiet, 1100 is past it.
    await vi.advanceTimersByTimeAsync(900)
    expect(heldNavigation.value).toBeUndefined()
    await vi.advanceTimersByTimeAsync(200)
    expect(heldNavigation.value?.failure).toBe(failure)

    decide.mockResolvedValue(true)
    // Ends the pause at once, so the loop calls `decide` again, which now succeeds.
    heldNavigation.value?.retry()
    expect(await decided).toBe(true)
    expect(heldNavigation.value).toBeUndefined()
  },
)

it('shows that it waits for an answer, too', async () => {
  // This decision never settles, so the timer alone has to publish the wait, without a failure.
  void createPatientGuard(() => new Promise(() => {}))(to)
  await vi.advanceTimersByTimeAsync(1100)
  expect(heldNavigation.value).toBeDefined()
})

it('leads to the sign-in page only after 401, with the address', async () => {
  const guard = createPatientGuard(() => Promise.reject({ status: 401 }))
  expect(await guard(to)).toEqual({ path: '/login', query: { return_to: '/bot/mira' } })
})

it('gives up for a newer navigation', async () => {
  const decide = vi.fn().mockRejectedValueOnce({ status: 500 }).mockResolvedValue(true)
  const guard = createPatientGuard(decide)
  const older = guard(to)
  expect(await guard(to)).toBe(true)
  await vi.advanceTimersByTimeAsync(5000)
  // The older navigation wakes from its pause, finds that it isn't the newest and returns false
  // without a third call.
  expect(await older).toBe(false)
  expect(decide).toHaveBeenCalledTimes(2)
})
