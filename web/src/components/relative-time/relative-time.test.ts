/*
 * Checks that relative times follow the clock, in a mounted component and in a bare computed
 * value. Both tests share one fake clock that is never set back, so each takes its start from the
 * present reading.
 */
import { mount } from '@vue/test-utils'
import { beforeEach, expect, it, vi } from 'vitest'
import { computed, nextTick } from 'vue'
import { i18n, i18nReady } from '@/i18n'
import { agentQuotaResetTime } from '@/utils/agent-quota'
import RelativeTime from './index.vue'

// The clock behind relative times starts with its module.
vi.hoisted(() => void vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] }))
beforeEach(() => i18nReady)

it('grows older while it is read', async () => {
  const wrapper = mount(RelativeTime, {
    props: { at: new Date().toISOString() },
    global: { plugins: [i18n] },
  })
  expect(wrapper.text()).toBe('now')
  vi.advanceTimersByTime(5 * 60_000)
  // The component needs a tick to render again; the computed value below is worked out when read.
  await nextTick()
  expect(wrapper.text()).toBe('5 minutes ago')
  wrapper.unmount()
})

it('says truly when a used up limit of an agent ends, also later', () => {
  const end = new Date(Date.now() + 10 * 60_000)
  const text = computed(() => agentQuotaResetTime(end, 'en'))
  expect(text.value).toBe('in 10 minutes')
  vi.advanceTimersByTime(5 * 60_000)
  expect(text.value).toBe('in 5 minutes')
})
