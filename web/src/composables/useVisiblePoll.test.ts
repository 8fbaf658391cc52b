/*
 * Drives the poll helper with fake timers and a faked page visibility, and counts the calls of one
 * shared mock. `start` sets the helper up inside an effect scope that plays the part of a
 * component, and `setVisibility` hides or shows the page. Before each test the mock is reset and
 * the scope renewed; afterwards the scope is stopped, so no interval started in it reaches the
 * next test.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, effectScope, h, KeepAlive, nextTick, ref } from 'vue'
import { useVisiblePoll, type VisiblePollOptions } from './useVisiblePoll'

const poll = vi.fn<() => unknown>()
let scope = effectScope()
/**
 * The helper registers its cleanup only where a scope is active, hence `scope.run`. A stopped
 * scope would give undefined here.
 */
const start = (options?: VisiblePollOptions) => scope.run(() => useVisiblePoll(poll, 1000, options))!
const calls = () => poll.mock.calls.length

let visibility = 'visible'
function setVisibility(state: 'visible' | 'hidden') {
  visibility = state
  document.dispatchEvent(new Event('visibilitychange'))
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(document, 'visibilityState', 'get').mockImplementation(() => visibility as 'visible')
  setVisibility('visible')
  poll.mockReset()
  scope = effectScope()
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

it('polls only while the page is seen, and at once when the user is back', async () => {
  setVisibility('hidden')
  start({ immediate: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect(calls()).toBe(0)
  setVisibility('visible')
  // Nothing to await: the helper's watcher flushes synchronously, so the poll has been called once
  // the event is dispatched.
  expect(calls()).toBe(1)
  await vi.advanceTimersByTimeAsync(1000)
  expect(calls()).toBe(2)
})

it.each([
  [{ immediateOnResume: false }, 0],
  [{ immediate: true }, 2],
])('with %o, has polled %i times when the page is back', async (options, expected) => {
  start(options)
  setVisibility('hidden')
  // Lets the immediate poll settle. Otherwise the return would join it, and the second row would
  // count 1, not 2.
  await vi.advanceTimersByTimeAsync(0)
  setVisibility('visible')
  expect(calls()).toBe(expected)
})

it.each([true, false])('starts when it is enabled, at once: %s', async (immediate) => {
  const enabled = ref(false)
  start({ enabled, immediate })
  await vi.advanceTimersByTimeAsync(3000)
  enabled.value = true
  expect(calls()).toBe(immediate ? 1 : 0)
  await vi.advanceTimersByTimeAsync(1000)
  expect(calls()).toBe(immediate ? 2 : 1)
})

it('shares a slow call, and goes on after a failed one', async () => {
  let fail = (_error: Error) => {}
  poll.mockReturnValueOnce(new Promise((_, reject) => (fail = reject)))
  const { trigger } = start()
  await vi.advanceTimersByTimeAsync(3000)
  const shared = trigger()
  // The ticks at 1000, 2000 and 3000 and this trigger all share the one unsettled promise.
  expect(calls()).toBe(1)
  fail(new Error('offline'))
  await expect(shared).rejects.toThrow('offline')

  // A poll that throws before it returns a promise must also leave the timer going: calls 2 and 3
  // follow.
  poll.mockImplementationOnce(() => {
    throw new Error('at once')
  })
  await vi.advanceTimersByTimeAsync(1000)
  await vi.advanceTimersByTimeAsync(1000)
  expect(calls()).toBe(3)
})

it('stops when paused, and for good with its screen', async () => {
  const { pause, resume, trigger, isActive } = start({ immediate: true })
  pause()
  await vi.advanceTimersByTimeAsync(3000)
  resume()
  // Resuming restarts the interval but does not poll at once, so the count is still 1.
  expect([calls(), isActive.value]).toEqual([1, true])
  await vi.advanceTimersByTimeAsync(1000)
  expect(calls()).toBe(2)

  scope.stop()
  resume()
  await trigger()
  await vi.advanceTimersByTimeAsync(3000)
  expect([calls(), isActive.value]).toEqual([2, false])
})

it('rests while its screen is kept but not shown', async () => {
  const isShown = ref(true)
  const Screen = defineComponent(() => {
    useVisiblePoll(poll, 1000)
    return () => null
  })
  const wrapper = mount(() => h(KeepAlive, () => (isShown.value ? h(Screen) : undefined)))
  isShown.value = false
  await nextTick()
  await vi.advanceTimersByTimeAsync(3000)
  expect(calls()).toBe(0)
  isShown.value = true
  await nextTick()
  expect(calls()).toBe(1)
  // This poll lives in the mounted screen's scope, which `afterEach` does not stop.
  wrapper.unmount()
})
