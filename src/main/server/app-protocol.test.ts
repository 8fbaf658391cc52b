import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { installAppProtocol, shouldBlockAppAPIRequest } from './app-protocol'
import { fakePlatform } from '../platform/platform.fixtures'
import { temporaryFolder } from '../temporary-folder.fixtures'

const ORIGIN = 'tavro-app://app'
const OTHER = 'https://example.com'

it.each([
  ['the page', { origin: ORIGIN, top: { origin: ORIGIN } }, false],
  ['no frame', null, true],
  ['a sandboxed frame', { origin: 'null', top: { origin: ORIGIN } }, true],
  ['another site', { origin: OTHER, top: { origin: ORIGIN } }, true],
  ['the page inside another site', { origin: ORIGIN, top: { origin: OTHER } }, true],
])('lets %s use the server: blocked %s', (_name, frame, blocked) => {
  expect(shouldBlockAppAPIRequest({ url: `${ORIGIN}/api/tavro/bots`, frame })).toBe(blocked)
  expect(shouldBlockAppAPIRequest({ url: `${ORIGIN}/index.html`, frame })).toBe(false)
})

function install(files: Record<string, string>) {
  const folder = temporaryFolder()
  const rendererDir = join(folder, 'page')
  mkdirSync(join(rendererDir, 'assets'), { recursive: true })
  writeFileSync(join(folder, 'page-secrets.txt'), 'secret')
  for (const [name, text] of Object.entries(files)) writeFileSync(join(rendererDir, name), text)
  let answer: (request: Request) => Promise<Response> = async () => new Response()
  const { platform } = fakePlatform({ serve: (handler) => void (answer = handler) })
  const proxy = { forwardApiRequest: async () => new Response('server'), abortLiveUpstreamRequests() {} }
  installAppProtocol(platform, { baseUrl: () => 'http://server', rendererDir, proxy })
  return answer
}

function serve(files: Record<string, string>) {
  const answer = install(files)
  return async (path: string, accept = '*/*') => {
    const response = await answer(new Request(`${ORIGIN}${path}`, { headers: { accept } }))
    const { status, headers } = response
    return [status, headers.get('location') ?? headers.get('content-type'), await response.text()]
  }
}

const HTML = 'text/html; charset=utf-8'
const TEXT = 'text/plain; charset=utf-8'
const DOCUMENT = 'text/html,*/*'

it.each([
  ['/', DOCUMENT, [200, HTML, 'page']],
  ['/login', DOCUMENT, [200, HTML, 'page']],
  ['/bots/%C3%A9?a=1', DOCUMENT, [302, `${ORIGIN}/?notFound=%2Fbots%2F%C3%A9`, '']],
  ['/settings', '*/*', [200, HTML, 'page']],
  ['/app.JS', '*/*', [200, 'text/javascript; charset=utf-8', 'code']],
  ['/missing.png', '*/*', [404, TEXT, 'not found']],
  ['/%2e%2e%2fpage-secrets.txt', '*/*', [403, TEXT, 'forbidden']],
  ['/%zz', '*/*', [500, TEXT, 'tavro-app static error: URI malformed']],
  ['/api/anything', DOCUMENT, [200, 'text/plain;charset=UTF-8', 'server']],
])('answers %s (%s)', async (path, accept, answer) => {
  expect(await serve({ 'index.html': 'page', 'app.JS': 'code' })(path, accept)).toEqual(answer)
})

it('says when the page was never built', async () => {
  expect(await serve({})('/')).toEqual([500, TEXT, 'renderer not staged'])
})

it.each([
  ['/assets/start-1a2b.js', true],
  ['/assets/gone-1a2b.js', false],
  ['/assets/route', false],
  ['/pre-paint.js', false],
  ['/', false],
])('lets the browser keep %s: %s', async (path, isKept) => {
  const answer = install({ 'index.html': 'page', 'pre-paint.js': 'code', 'assets/start-1a2b.js': 'code' })
  const { headers } = await answer(new Request(`${ORIGIN}${path}`))
  expect(headers.get('cache-control')?.includes('immutable') ?? false).toBe(isKept)
})
