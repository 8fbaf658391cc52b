/*
 * Checks that a second lapse of the sign-in is reported as well as the first. A fetch of its own
 * answers according to one flag, and two requests to /bots meet a 401: one before the start page
 * is mounted, one after it is gone. The callback must have run for both.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { defineComponent } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { reportingFetch, setupApiClient } from '@/lib/api-client'
import { useStart } from './useStart'

afterEach(() => vi.unstubAllGlobals())

it('hears of the next expired sign-in, too, after a sign-in in another window', async () => {
  let isSignedIn = false
  // Addresses with /auth/ in them succeed even while signed out, so only the others can report an
  // expired sign-in.
  const serve = async (input: unknown) =>
    new Response('{}', { status: isSignedIn || String(input).includes('/auth/') ? 200 : 401 })
  vi.stubGlobal('fetch', serve)
  const onUnauthorized = vi.fn()
  setupApiClient({ fetch: serve, onUnauthorized })
  await reportingFetch('/bots')

  const continueAfterAuth = vi.fn()
  // Plain objects will do, since useStart only assigns their value; exclusively runs the work
  // without any lock.
  const signIn = { loginMethod: {}, exclusively: (work: () => unknown) => work(), continueAfterAuth }
  const providers = { oauthProviders: {}, startGoogleOneTap() {} }
  let page!: ReturnType<typeof useStart>
  const Page = defineComponent(() => {
    page = useStart(signIn as never, providers as never)
    return () => null
  })
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/', component: Page }] })
  const wrapper = mount(Page, { global: { plugins: [router] } })
  await vi.waitFor(() => expect(page.bootReady.value).toBe(true))

  isSignedIn = true
  window.dispatchEvent(new Event('focus'))
  await vi.waitFor(() => expect(continueAfterAuth).toHaveBeenCalled())
  wrapper.unmount()
  isSignedIn = false
  await reportingFetch('/bots')
  expect(onUnauthorized).toHaveBeenCalledTimes(2)
})
