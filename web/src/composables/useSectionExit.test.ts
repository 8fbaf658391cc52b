/*
 * Drives useSectionExit through a real router with a memory history, and follows a section from
 * shown to fading to replaced.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import { useSectionExit } from '@/composables/useSectionExit'

it('stays in view until the way out is allowed', async () => {
  const Section = defineComponent(() => {
    const { isShown } = useSectionExit()
    return () => (isShown.value ? 'settings' : 'fading')
  })
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/settings', component: Section },
      { path: '/', component: () => h('p', 'chat') },
    ],
  })
  await router.push('/settings')
  const page = mount(RouterView, { global: { plugins: [router] } })
  let allow = () => {}
  // Holds the navigation open until the test calls `allow`. The guard is added after the first
  // push, so it delays only the way out.
  const asked = vi.fn(() => new Promise<void>((resolve) => (allow = resolve)))
  router.beforeEach(asked)

  const leaving = router.push('/')
  await vi.waitFor(() => expect(asked).toHaveBeenCalled())
  expect(page.text()).toBe('settings')
  allow()
  // Nothing calls noteLeft here, so the fade lasts until its time limit.
  await vi.waitFor(() => expect(page.text()).toBe('fading'))
  await leaving
  await vi.waitFor(() => expect(page.text()).toBe('chat'))
})
