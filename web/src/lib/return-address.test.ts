/*
 * Runs tables of addresses through functions that need no router or page: which addresses survive
 * as a return target, which come back as undefined, and on which pages an expired sign-in leads to
 * the sign-in page.
 */
import { expect, it } from 'vitest'
import { buildLoginRedirect, shouldRedirectOnUnauthorized, toReturnToParam } from './return-address'

it.each([
  ['/bot/a?x=1#y', '/bot/a?x=1#y'],
  ['/bot/a/../b', '/bot/b'],
  [['/first', '/second'], '/first'],
])('keeps the in-app address %s', (raw, expected) => expect(toReturnToParam(raw)).toBe(expected))

// The percent-encoded rows pass the first parse and are refused only when the decoded path is
// parsed again. `/%E0%A4%A` already fails in decoding, and the last text has 2049 characters, one
// over the limit.
it.each([
  '/',
  '//evil.example',
  '/\\evil.example',
  '/a\tb',
  'https://evil.example/',
  '/login',
  '/LOGIN/',
  '/oauth/x',
  '/api/x',
  '/dev',
  '/a//b',
  '/%2Fevil.example',
  '/%6Cogin',
  '/%E0%A4%A',
  `/${'a'.repeat(2048)}`,
  undefined,
])('refuses %s', (raw) => expect(toReturnToParam(raw)).toBeUndefined())

it('leaves the address out when it leads home anyway', () => {
  expect(buildLoginRedirect('/')).toEqual({ path: '/login' })
})

it.each([
  ['/login/', false],
  ['/CONNECT', false],
  ['/oauth/mcp/callback', false],
  ['/invite/accept', false],
  ['/settings', true],
  ['', true],
])('an expired sign-in on %s leads to the sign-in page: %s', (path, expected) =>
  expect(shouldRedirectOnUnauthorized(path)).toBe(expected),
)
