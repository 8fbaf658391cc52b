import { expect, it } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { handleRendererNavigate } from './shell-navigation'

const component = { template: '' }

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
