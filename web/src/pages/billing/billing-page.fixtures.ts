/** Runs a composable of the billing page in a component, over a control plane that the test plays. */
import { PiniaColada } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { onTestFinished, vi } from 'vitest'
import { defineComponent, h, KeepAlive, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import type { OpenRecord } from '@/utils/records'

export type ServerCall = { method: string; path: string; team: string | null; body: OpenRecord }
/** A number is a refusal with that status. */
type Answer = object | number

/**
 * Fetch, team and route are set up before the mount, because the composable may already read from
 * them during its setup.
 */
export async function runOnPage<Result>(
  use: () => Result,
  {
    address = '/',
    answer,
  }: { address?: string; answer?: (call: ServerCall) => Answer | Promise<Answer> } = {},
) {
  const calls: ServerCall[] = []
  vi.stubGlobal('fetch', async (input: Request | string, init?: RequestInit) => {
    const request = new Request(typeof input === 'string' ? new URL(input, location.href) : input, init)
    const call = {
      method: request.method,
      path: new URL(request.url).pathname.replace('/api/v1', ''),
      team: request.headers.get('X-Team-Id'),
      body: JSON.parse((await request.text()) || '{}'),
    }
    calls.push(call)
    // Without an answer function, or when it gives null or undefined, the call is refused with
    // 404. An object becomes a JSON response.
    const given = (await answer?.(call)) ?? 404
    return typeof given === 'number' ? Response.json({}, { status: given }) : Response.json(given)
  })
  currentTeamId.value = 'anna'
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:path(.*)', component: { render: () => null } }],
  })
  await Promise.all([router.push(address), i18nReady])

  let result!: Result
  // Setting this to false deactivates the page under KeepAlive instead of unmounting it, so its
  // state is still there when it is shown again.
  const isShown = ref(true)
  const Page = defineComponent(() => {
    result = use()
    return () => null
  })
  const wrapper = mount(() => h(KeepAlive, () => (isShown.value ? h(Page) : null)), {
    global: { plugins: [createPinia(), PiniaColada, i18n, router] },
  })
  onTestFinished(() => {
    wrapper.unmount()
    vi.unstubAllGlobals()
  })
  // Lets the requests begun during setup settle before the test gets the result. An answer that
  // the test holds back stays open.
  await flushPromises()
  return { result, calls, router, isShown }
}
