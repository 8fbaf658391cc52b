import { chmodSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { ServerProbeResult } from '../../shared/bridge'
import {
  createServerConnection,
  normalizeBaseUrl,
  normalizeServerInput,
  probeServerBaseUrl,
  type ServerConnectionOptions,
} from './server-connection'
import { temporaryFolder } from '../temporary-folder.fixtures'

function connection(options: Partial<ServerConnectionOptions> = {}) {
  return createServerConnection({
    profilePath: join(temporaryFolder(), 'remote-profile.json'),
    packaged: false,
    buildBaseUrl: '',
    environment: {},
    onServerChanged: async () => {},
    probe: async (baseUrl) => ({ ok: true, baseUrl }),
    ...options,
  })
}

it.each([
  ['localhost:18080', 'http://localhost:18080/api'],
  ['127.0.0.1:8080', 'http://127.0.0.1:8080/api'],
  ['[::1]:3000/', 'http://[::1]:3000/api'],
  ['LOCALHOST', 'http://localhost/api'],
  ['localhost.example.com', 'https://localhost.example.com/api'],
  [' team.example.com ', 'https://team.example.com/api'],
  ['https://example.com/api/', 'https://example.com/api'],
  ['https://example.com/prefix?a=1#b', 'https://example.com/prefix/api'],
])('reads %s as %s', (input, baseUrl) => {
  expect(normalizeBaseUrl(input)).toBe(baseUrl)
})

it.each([
  ['  ', { ok: false, baseUrl: '', error: 'required' }],
  [42, { ok: false, baseUrl: '', error: 'required' }],
  [' ftp://example.com ', { ok: false, baseUrl: 'ftp://example.com', error: 'unsupported-protocol' }],
  ['https://', { ok: false, baseUrl: 'https://', error: 'invalid-url' }],
])('says what is wrong with %j', (input, answer) => {
  expect(normalizeServerInput(input)).toEqual(answer)
})

it.each<[string, () => Promise<Response>, Partial<ServerProbeResult>]>([
  ['a server', async () => Response.json({ status: 'ok' }), { ok: true }],
  ['another program', async () => new Response('<html>'), { ok: false, error: 'invalid-response' }],
  [
    'a page that is missing',
    async () => new Response('', { status: 404 }),
    { error: 'http-error', status: 404 },
  ],
  ['nobody', () => Promise.reject(new TypeError('fetch failed')), { ok: false, error: 'unreachable' }],
])('knows %s by its answer', async (_name, request, answer) => {
  expect(await probeServerBaseUrl('http://server/api', request)).toMatchObject(answer)
})

it('gives up on a server that does not answer', async () => {
  const silent: typeof fetch = (_url, init) =>
    new Promise((_, reject) => init?.signal?.addEventListener('abort', () => reject(init.signal?.reason)))
  expect(await probeServerBaseUrl('http://server/api', silent, 10)).toMatchObject({ error: 'timeout' })
})

it('takes the first address that is set, down to the saved one', () => {
  const profilePath = join(temporaryFolder(), 'remote-profile.json')
  writeFileSync(profilePath, '{"baseUrl":"https://saved.example.com"}')
  const address = (options: Partial<ServerConnectionOptions>) =>
    connection({ profilePath, ...options }).upstreamBaseUrl()

  const environment = {
    TAVRO_DESKTOP_BASE_URL: 'https://chosen.example.com/sub',
    TAVRO_WEB_PROXY_TARGET: 'proxy',
  }
  expect(address({ environment, buildBaseUrl: 'build' })).toBe('https://chosen.example.com/sub')
  expect(address({ environment: { TAVRO_DESKTOP_BASE_URL: ' ' }, buildBaseUrl: 'build' })).toBe(
    'https://build',
  )
  expect(address({})).toBe('https://saved.example.com')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  writeFileSync(profilePath, 'broken')
  expect(address({})).toBe('http://localhost:18080')
})

it('moves to another server only when that one answers, and remembers it for its owner alone', async () => {
  const profilePath = join(temporaryFolder(), 'remote-profile.json')
  writeFileSync(profilePath, '{"baseUrl":"https://old.example.com"}')
  chmodSync(profilePath, 0o644)
  const onServerChanged = vi.fn(async () => {})
  const probe = async (baseUrl: string): Promise<ServerProbeResult> =>
    baseUrl.includes('away') ? { ok: false, baseUrl, error: 'unreachable' } : { ok: true, baseUrl }
  const server = connection({ profilePath, onServerChanged, probe })

  expect(await server.connectToServer('away.example.com')).toMatchObject({ ok: false, error: 'unreachable' })
  expect(server.upstreamOrigin()).toBe('https://old.example.com')

  const connected = { ok: true, baseUrl: 'https://new.example.com/api' }
  expect(await server.connectToServer('new.example.com')).toEqual({ ...connected, changed: true })
  expect(await server.connectToServer('new.example.com')).toEqual({ ...connected, changed: false })
  expect(onServerChanged).toHaveBeenCalledOnce()
  expect(server.upstreamOrigin()).toBe('https://new.example.com')
  expect(JSON.parse(readFileSync(profilePath, 'utf8'))).toEqual({ baseUrl: connected.baseUrl })
  expect(statSync(profilePath).mode & 0o777).toBe(0o600)
})

async function listen(answer: RequestListener) {
  const server = createServer(answer)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

it('uses the address to which a server leads on, as from http to https, since calls follow no redirect', async () => {
  const home = await listen((_request, response) => response.end('{"status":"ok"}'))
  const entrance = await listen(({ url }, response) => {
    response.writeHead(301, { Location: `${home}/team${url}` }).end()
  })
  const server = connection({ probe: undefined })
  expect(await server.connectToServer(entrance)).toMatchObject({ ok: true, baseUrl: `${home}/team/api` })
  expect(server.upstreamBaseUrl()).toBe(`${home}/team`)
})

it('is led to no address without encryption', async () => {
  const answer = Object.defineProperty(Response.json({ status: 'ok' }), 'url', {
    value: 'http://server/api/ping',
  })
  expect(await probeServerBaseUrl('https://server/api', async () => answer)).toMatchObject({
    baseUrl: 'https://server/api',
  })
})
