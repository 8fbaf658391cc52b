import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { isPlatformSessionValid, performLogout } from './auth-api'

afterEach(() => vi.unstubAllGlobals())

it('ends a session later, and in another window, when the server has not heard of the sign-out', async () => {
  setActivePinia(createPinia())
  const leave = vi.spyOn(window.location, 'replace').mockImplementation(() => {})
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  void performLogout()
  await vi.waitFor(() => expect(leave).toHaveBeenCalledWith('/login'))
  // Another window has a session storage of its own.
  sessionStorage.clear()

  let hasSession = true
  vi.stubGlobal('fetch', async (path: string) => {
    if (path.endsWith('/auth/logout')) hasSession = false
    return new Response('{}', { status: hasSession ? 200 : 401 })
  })
  expect(await isPlatformSessionValid()).toBe(false)
})
