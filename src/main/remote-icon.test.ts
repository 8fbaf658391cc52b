import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo, LookupFunction } from 'node:net'
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib'
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import { isPublicAddress, loadRemoteIcon, publicLookup, validateURL } from './remote-icon'

const PNG = Buffer.from('not really a picture')
const LIMIT = 512 * 1024

type Answer = (response: ServerResponse, path: string) => void
let answer: Answer
const server = createServer((request, response) => answer(response, request.url ?? ''))
beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)))
afterAll(() => void server.close())
afterEach(() => void vi.useRealTimers())

/** Resolves `icons.test` to this computer as if that were public. Every other name is looked up as usual. */
const lookup: LookupFunction = (name, options, callback) => {
  if (name !== 'icons.test') return publicLookup(name, options, callback)
  if (options.all) callback(null, [{ address: '127.0.0.1', family: 4 }])
  else callback(null, '127.0.0.1', 4)
}
const site = () => `http://icons.test:${(server.address() as AddressInfo).port}`
const load = (reply: Answer) => {
  answer = reply
  return loadRemoteIcon(`${site()}/logo`, lookup)
}
const picture =
  (headers: Record<string, string | number> = {}, body: Uint8Array = PNG): Answer =>
  (response) =>
    response.writeHead(200, { 'Content-Type': 'image/png', ...headers }).end(body)

it.each([
  ['8.8.8.8', true],
  ['100.63.255.255', true],
  ['100.64.0.1', false],
  ['169.254.169.254', false],
  ['172.32.0.1', true],
  ['192.0.2.10', false],
  ['223.255.255.255', true],
  ['224.0.0.1', false],
  ['2606:4700::1111', true],
  ['2001:db8::1', false],
  ['2002:7f00:1::', false],
  ['fe80::1', false],
  ['fd00::1', false],
  ['::ffff:8.8.8.8', false],
  ['example.com', false],
])('takes %s for a public address: %s', (address, expected) => {
  expect(isPublicAddress(address)).toBe(expected)
})

it.each([
  'http://127.0.0.1/x',
  'http://2130706433/x',
  'http://[::1]/x',
  'http://[::ffff:8.8.8.8]/x',
  'https://10.1.2.3/',
  'https://user:secret@example.com/',
  'file:///etc/passwd',
  'data:image/png;base64,AA==',
])('refuses %s without asking anybody', async (url) => {
  expect(() => validateURL(url)).toThrow('Invalid icon URL')
  await expect(loadRemoteIcon(url, () => expect.fail('asked'))).rejects.toThrow('Invalid icon URL')
})

it('answers the picture as a data address, however it is packed', async () => {
  const expected = `data:image/png;base64,${PNG.toString('base64')}`
  expect(await load(picture({ 'Content-Type': 'Image/PNG; charset=x' }))).toBe(expected)
  expect(await load(picture({ 'Content-Encoding': 'GZIP' }, gzipSync(PNG)))).toBe(expected)
  expect(await load(picture({ 'Content-Encoding': 'deflate' }, deflateSync(PNG)))).toBe(expected)
  expect(await load(picture({ 'Content-Encoding': 'br' }, brotliCompressSync(PNG)))).toBe(expected)
  expect(await load(picture({}, Buffer.alloc(LIMIT)))).toHaveLength(22 + Math.ceil(LIMIT / 3) * 4)
})

it.each<[string, Answer]>([
  ['Icon request failed', picture({ 'Content-Type': 'text/html' })],
  ['Icon request failed', (response) => response.end(PNG)],
  ['Icon request failed', (response) => response.writeHead(404, { 'Content-Type': 'image/png' }).end(PNG)],
  [
    'Icon too large',
    (response) =>
      response.writeHead(200, { 'Content-Type': 'image/png', 'Content-Length': LIMIT + 1 }).write('x'),
  ],
  ['Icon too large', picture({}, Buffer.alloc(LIMIT + 1))],
  ['Icon too large', picture({ 'Content-Encoding': 'gzip' }, gzipSync(Buffer.alloc(50 * LIMIT)))],
  ['Empty icon', picture({}, Buffer.alloc(0))],
  ['Unsupported icon encoding', picture({ 'Content-Encoding': 'constructor' })],
  ['incorrect header check', picture({ 'Content-Encoding': 'gzip' })],
  [
    'aborted',
    (response) =>
      response.writeHead(200, { 'Content-Type': 'image/png' }).write('x', () => response.destroy()),
  ],
  ['Invalid icon redirect', (response) => response.writeHead(302).end()],
  ['Invalid icon redirect', (response) => response.writeHead(302, { Location: '/again' }).end()],
  ['Invalid icon URL', (response) => response.writeHead(302, { Location: 'file:///etc/passwd' }).end()],
  ['Invalid icon URL', (response) => response.writeHead(307, { Location: 'http://169.254.169.254/' }).end()],
  [
    'Icon host must be public',
    (response) => response.writeHead(301, { Location: 'http://localhost/' }).end(),
  ],
])('fails with "%s" (%#)', async (message, reply) => {
  await expect(load(reply)).rejects.toThrow(message)
})

it('follows five redirects', async () => {
  const visited: string[] = []
  const icon = await load((response, path) => {
    visited.push(path)
    if (visited.length > 5) picture()(response, path)
    else response.writeHead(302, { Location: `/${visited.length}` }).end()
  })
  expect(icon).toContain('image/png')
  expect(visited).toEqual(['/logo', '/1', '/2', '/3', '/4', '/5'])
})

it('loads six at a time, each with 15 s of its own', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const open: ServerResponse[] = []
  const seven = Array.from({ length: 7 }, () => load((response) => void open.push(response)))
  const outcomes = seven.map((icon) =>
    icon.then(
      () => 'loaded',
      () => 'failed',
    ),
  )
  await vi.waitFor(() => expect(open).toHaveLength(6))
  vi.advanceTimersByTime(14_000)
  picture()(open[0]!, '')
  await vi.waitFor(() => expect(open).toHaveLength(7))
  vi.advanceTimersByTime(1000)
  expect(await Promise.all(outcomes.slice(0, 6))).toEqual(['loaded', ...Array<string>(5).fill('failed')])
  vi.advanceTimersByTime(13_000)
  picture()(open[6]!, '')
  expect(await outcomes[6]).toBe('loaded')
})
