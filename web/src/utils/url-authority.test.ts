/*
 * Checks that host and port are read from the text as typed, and that literals and reserved names
 * are matched by form alone.
 */
import { expect, it } from 'vitest'
import {
  hasAmbiguousIPv4Host,
  hasExplicitPort,
  isIPv4Literal,
  isSpecialUseDNSName,
  rawAuthority,
  rawHost,
} from './url-authority'

it('keeps user, host and port as they were typed', () => {
  expect(rawAuthority('  HTTPS://me:pw@Hooks.Acme.io:443/a?b#c ')).toBe('me:pw@Hooks.Acme.io:443')
})

// Expected are the host, whether a port is typed, and whether the IPv4 host is ambiguous. A colon
// without digits, as in "acme.io:", is no port.
it.each([
  ['https://Acme.io.:443/x', 'acme.io', true, false],
  ['https://[::1]:8443', '::1', true, false],
  ['https://[2001:DB8::1]', '2001:db8::1', false, false],
  ['https://me:1@acme.io:', 'acme.io', false, false],
  ['010.1.1.1/x', '010.1.1.1', false, true],
  ['https://10.0.0.1', '10.0.0.1', false, false],
])('reads %s', (raw, ...expected) => {
  expect([rawHost(raw), hasExplicitPort(raw), hasAmbiguousIPv4Host(raw)]).toEqual(expected)
})

it('tells literals and reserved names by their exact form', () => {
  expect(['999.1.1.1', '1.1.1.1.1', '1000.1.1.1', '1.1.1.1.'].filter(isIPv4Literal)).toEqual(['999.1.1.1'])
  expect(['localhost', 'mylocal', 'nas.home.arpa'].filter(isSpecialUseDNSName)).toEqual([
    'localhost',
    'nas.home.arpa',
  ])
})
