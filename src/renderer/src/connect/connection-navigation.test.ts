/*
 * Checks where a successful connect leads, and that clearAuth follows whether the server changed.
 */
import { expect, it } from 'vitest'
import { decidePostConnectNavigation } from './connection-navigation'

// Of several return addresses the first counts. One that starts with two slashes, or the connect
// page itself, is dropped, which leaves the plain login page.
it.each([
  {
    changed: false,
    returnTo: '/settings/about',
    to: { path: '/login', query: { return_to: '/settings/about' } },
  },
  {
    changed: false,
    returnTo: ['/settings/about', '/x'],
    to: { path: '/login', query: { return_to: '/settings/about' } },
  },
  { changed: false, returnTo: '//evil.test', to: { path: '/login' } },
  { changed: false, returnTo: '/connect', to: { path: '/login' } },
  { changed: true, returnTo: '/settings/about', to: { path: '/login' } },
])('goes on from $returnTo (another server: $changed)', ({ changed, returnTo, to }) => {
  expect(decidePostConnectNavigation({ changed, returnTo })).toEqual({ clearAuth: changed, destination: to })
})
