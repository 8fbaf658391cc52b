/*
 * Runs `handleRendererNavigate` against a real router with a memory history, to check which
 * addresses are followed and what becomes of the return address.
 */
import { expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { handleRendererNavigate } from './shell-navigation'

const component = { template: '' }

// The first row is refused as a failed sign-in arriving on another page, the fifth because that
// page is already open, the last because `/connect` is under no allowed prefix.
it.each([
  ['/bot/mira', '/login?login=error&reason=exchange_failed', false],
  ['/login', '/login?login=error&reason=exchange_failed', true],
  ['/bot/mira', '/login?login=mfa', true],
  ['/bot/mira', '/settings/usage', true],
  ['/bot/mira', '/bot/mira', false],
  ['/bot/mira', '/connect', false],
])('from %s to %s: %s', async (open, target, isFollowed) => {
  const routes = [
    { path: '/login', name: 'login', component },
    { path: '/:path(.*)', name: 'other', component },
  ]
  const router = createRouter({ history: createMemoryHistory(), routes })
  await router.push(open)
  expect(handleRendererNavigate(router, target)).toBe(isFollowed)
})

it('keeps the page to which a sign-in leads, when the browser comes back with a refusal', async () => {
  const routes = [{ path: '/login', name: 'login', component }]
  const router = createRouter({ history: createMemoryHistory(), routes })
  // `%26` keeps `x=1` inside `return_to`; a bare `&` would start a second parameter.
  await router.push('/login?return_to=/bot/mira?tab%3Dmemory%26x%3D1')
  handleRendererNavigate(router, '/login?login=error&reason=denied')
  // The handler returns before its push has ended, so the new route has to be awaited.
  await vi.waitFor(() => expect(router.currentRoute.value.query.reason).toBe('denied'))
  expect(router.currentRoute.value.query.return_to).toBe('/bot/mira?tab=memory&x=1')
})
