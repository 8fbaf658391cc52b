/*
 * Checks on fake timers that a loading button ignores further clicks at once but shows its spinner
 * only after a delay. The click mock is shared and not reset, so its counts hold because a single
 * test clicks.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import LoadingButton from './index.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const onClick = vi.fn()
const spinner = '[data-slot="spinner"]'

it('takes one click, and shows no spinner for quick work', async () => {
  const button = mount(LoadingButton, { attrs: { onClick } })
  await button.trigger('click')
  await button.setProps({ loading: true })
  await button.trigger('click')
  expect(onClick).toHaveBeenCalledTimes(1)

  // One millisecond short of the 200 that bring the spinner. Loading then ends, and the long wait
  // after it proves that no leftover timer still shows one.
  await vi.advanceTimersByTimeAsync(199)
  await button.setProps({ loading: false })
  await vi.advanceTimersByTimeAsync(1000)
  expect(button.find(spinner).exists()).toBe(false)

  await button.trigger('click')
  expect(onClick).toHaveBeenCalledTimes(2)
})

it.each([
  { loadingDelay: 0, after: 0 },
  { loadingDelay: 200, after: 200 },
])('shows the spinner after $after ms', async ({ loadingDelay, after }) => {
  const button = mount(LoadingButton, { props: { loading: true, loadingDelay } })
  expect(button.find(spinner).exists()).toBe(after === 0)
  await vi.advanceTimersByTimeAsync(after)
  expect(button.find(spinner).exists()).toBe(true)
})
