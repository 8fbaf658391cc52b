import { expect, it } from 'vitest'
import { proxyChangeOf, proxyFormProblems } from './proxy-form'

const form = { address: 'proxy.test:1080', username: '', password: '', tls: false, tlsServerName: '' }

it.each([
  [{ address: ' [::1]:8080 ' }, []],
  [{ address: ' ' }, ['address']],
  [{ address: 'proxy.test' }, ['address']],
  [{ username: 'ann' }, ['password']],
  [{ username: ' ', password: 'secret' }, ['username']],
  [{ username: 'ann', password: ' ' }, []],
])('finds the bad fields of %j', (change, fields) => {
  expect(Object.keys(proxyFormProblems({ ...form, ...change }))).toEqual(fields)
})

it('sends the password as typed, and a server name only with TLS', () => {
  const filled = { ...form, username: ' ann ', password: ' secret ', tlsServerName: 'edge.test' }
  expect(proxyChangeOf(filled)).toEqual({
    address: form.address,
    username: 'ann',
    password: ' secret ',
    tls: false,
  })
  expect(proxyChangeOf({ ...filled, tls: true }).tls_server_name).toBe('edge.test')
})
