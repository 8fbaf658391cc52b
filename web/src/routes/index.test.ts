/*
 * Resolves old and short addresses with the real route table, and checks which routes show the
 * chat workspace.
 */
import { expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { createAppRoutes, showsChatWorkspace } from '.'

vi.mock('./page-loaders')

// Redirects keep the query and hash, and a provider tab is added to them: `?foo=1#h` becomes
// `?foo=1&tab=web-search#h`. The unknown address is the exception and loses both.
it.each([
  ['/chat/alpha/123?x=1', 'bot', '/bot/alpha/123?x=1'],
  ['/chat', 'home', '/'],
  ['/settings/web-search?foo=1#h', 'providers', '/settings/providers?foo=1&tab=web-search#h'],
  ['/settings/speech', 'providers', '/settings/providers?tab=voice'],
  ['/settings/team?invite=1', 'people', '/settings/people?invite=1'],
  ['/settings/zindra/skills/r1/p1?x=1', 'zindra-app-detail', '/settings/zindra/r1/p1?x=1'],
  ['/zindra/category/c1', 'zindra-category', '/settings/zindra/category/c1'],
  ['/zindra', 'zindra', '/settings/zindra'],
  ['/settings/memory', 'bots', '/settings/bots'],
  ['/does/not/exist?x=1#y', 'home', '/'],
])('%s leads to %s', async (address, name, fullPath) => {
  const router = createRouter({ history: createMemoryHistory(), routes: createAppRoutes('desktop') })
  await router.push(address)
  expect(router.currentRoute.value).toMatchObject({ name, fullPath })
})

it('leaves the printable billing pages alone', () => {
  // The path lies below `/settings`, so the name has to decide here.
  expect(showsChatWorkspace({ name: 'billing-invoice-document', path: '/settings/billing/invoices/1' })).toBe(
    false,
  )
  expect(showsChatWorkspace({ name: 'usage', path: '/settings/usage' })).toBe(true)
})
