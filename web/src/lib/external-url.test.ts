/*
 * Checks that web addresses come back normalized, without the default port, and that other
 * schemes, relative addresses and empty text throw the given code.
 */
import { expect, it } from 'vitest'
import { parseSafeHttpUrl } from './external-url'

it('lets only web addresses out', () => {
  expect(parseSafeHttpUrl('HTTPS://Example.COM:443', 'bad')).toBe('https://example.com/')
  for (const address of ['javascript:alert(1)', 'file:///etc/passwd', 'tavro:x', '/login', '//host', '']) {
    expect(() => parseSafeHttpUrl(address, 'bad')).toThrow('bad')
  }
})
