import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { i18n, i18nReady } from '@/i18n'
import RelativeTime from './index.vue'

afterEach(() => vi.useRealTimers())

it('grows older while it is read', async () => {
  await i18nReady
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  const wrapper = mount(RelativeTime, {
    props: { at: new Date().toISOString() },
    global: { plugins: [i18n] },
  })
  expect(wrapper.text()).toBe('now')
  vi.advanceTimersByTime(5 * 60_000)
  await nextTick()
  expect(wrapper.text()).toBe('5 minutes ago')
  wrapper.unmount()
})
