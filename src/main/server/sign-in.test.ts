/*
 * Drives the sign-in through `shell.signIn`, with a fake platform in place of the browser and the
 * network. In a full round, `navigate` hands a login address to the browser, `answer` takes the
 * challenge out of that address, and `follow` comes back with it as a deep link. Lists of opened
 * addresses, exchanges and shown pages record the outcome. The pending sign-in lives in the shell
 * and, where it can be sealed, in a file, so the order of navigating, restarting and following
 * decides what a link finds.
 */
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import type { Platform } from '../platform'
import { fakePlatform } from '../platform/platform.fixtures'
import { fakeSecureStorage } from '../platform/secure-storage.fixtures'
import type { Shell } from '../shell'
import { registerSignIn } from './sign-in'

const SERVER = 'https://team.example'
const LOGIN = '/api/v1/auth/oauth/google/login'

afterEach(() => void vi.useRealTimers())

/** A shell at SERVER. `next` is what the server answers to the exchange; `shown` is where the page was sent. */
function signIn(overrides: Partial<Platform> = {}) {
  // Both fields are read at each call, so a test can change them midway; an empty `next` makes the
  // exchange answer 400.
  const server = { next: 'app', url: SERVER }
  const opened: URL[] = []
  const shown: string[] = []
  const exchanges: unknown[] = []
  const { platform } = fakePlatform({
    openExternal: async (url) => void opened.push(new URL(url)),
    async fetch(url, init) {
      exchanges.push([url, JSON.parse(String(init.body))])
      return server.next ? Response.json({ next: server.next }) : new Response('', { status: 400 })
    },
    ...overrides,
  })
  const start = () => {
    // The cast hides that `chat` is absent. It is used only when the browser fails to open, which
    // no test here brings about.
    const shell = {
      platform,
      server: { upstreamBaseUrl: () => `${server.url}/tavro`, upstreamOrigin: () => server.url },
    } as unknown as Shell
    registerSignIn(shell)
    return shell.signIn!
  }
  let running = start()
  return {
    server,
    opened,
    shown,
    exchanges,
    pendingFile: join(platform.userDataFolder, 'desktop-oauth-pending.bin'),
    // Registers anew over the same platform: what the old shell held in memory is gone, while the
    // user data folder stays.
    restart: () => void (running = start()),
    navigate: (url: string) => {
      const preventDefault = vi.fn()
      const taken = running.handOffOAuthNavigation({ url, isMainFrame: true, preventDefault }, url)
      expect(preventDefault).toHaveBeenCalledTimes(taken ? 1 : 0)
      return taken
    },
    /** Opens the deep link with which the browser returns to the application. */
    async follow(query: Record<string, string>) {
      const link = `tavro-cloud://auth/callback?${new URLSearchParams(query)}`
      await running.handleDeepLink(link, {
        baseUrl: `${server.url}/tavro`,
        loadApp: () => shown.push('the application'),
        loadLogin: (login) => shown.push(login),
      })
      return shown.at(-1)
    },
    // Takes the challenge of the sign-in opened last, so it must be called before the next
    // `navigate` to get hold of an older one.
    answer: () => ({
      handoff_token: 'token',
      desktop_challenge: opened.at(-1)!.searchParams.get('desktop_challenge')!,
    }),
  }
}

// An address on the server's origin keeps its path, without `/tavro`. One on the page's origin is
// rebuilt from the base URL, path and query, which adds `/tavro` and drops `#top`. A `return_to`
// set by the page is overwritten.
it.each([
  [`${SERVER}${LOGIN}?return_to=/bot/1&prompt=login`, `${SERVER}${LOGIN}`],
  [`tavro-app://app${LOGIN}?prompt=login#top`, `${SERVER}/tavro${LOGIN}`],
])('sends %s to the browser, to come back here', (url, address) => {
  const { navigate, opened } = signIn()
  expect(navigate(url)).toBe(true)
  expect(opened[0]!.origin + opened[0]!.pathname).toBe(address)
  // A SHA-256 digest has 256 bits, which base64url without padding writes in 43 characters of 6
  // bits.
  expect(Object.fromEntries(opened[0]!.searchParams)).toEqual({
    prompt: 'login',
    return_to: 'tavro-cloud://auth/callback',
    web_origin: SERVER,
    desktop_challenge: expect.stringMatching(/^[\w-]{43}$/) as string,
  })
})

// The path needs one non-empty segment before `/login` and nothing after it; the fourth address
// fails on its origin alone.
it.each([
  `${SERVER}${LOGIN}/`,
  `${SERVER}${LOGIN}/again`,
  `${SERVER}/api/v1/auth/oauth//login`,
  `https://elsewhere.example${LOGIN}`,
  'not an address',
])('leaves %s alone', (url) => {
  const { navigate, opened } = signIn()
  expect(navigate(url)).toBe(false)
  expect(opened).toEqual([])
})

it('proves the sign-in with the secret that only this shell has', async () => {
  const { navigate, follow, answer, exchanges, pendingFile } = signIn({ secureStorage: fakeSecureStorage() })
  navigate(SERVER + LOGIN)
  expect(statSync(pendingFile).mode & 0o777).toBe(0o600)
  // The saved JSON has a `verifier` key, so finding that word would mean the file was written in
  // the clear.
  expect(readFileSync(pendingFile, 'utf8')).not.toContain('verifier')
  expect(await follow(answer())).toBe('the application')
  const [[url, body]] = exchanges as [[string, { handoff_token: string; desktop_verifier: string }]]
  expect(url).toBe(`${SERVER}/tavro/api/v1/auth/oauth/desktop-exchange`)
  const challenge = createHash('sha256').update(body.desktop_verifier).digest('base64url')
  expect({ token: body.handoff_token, challenge }).toEqual({
    token: 'token',
    challenge: answer().desktop_challenge,
  })
  expect(existsSync(pendingFile)).toBe(false)
  expect(await follow(answer())).toBe('login=error&reason=oauth_binding_missing')
})

it('asks for the second factor when the server wants one', async () => {
  const { server, navigate, follow, answer } = signIn()
  server.next = 'mfa'
  navigate(SERVER + LOGIN)
  expect(await follow(answer())).toBe('login=mfa')
})

it('lets the same link be tried again after a failed exchange', async () => {
  const { server, navigate, follow, answer } = signIn()
  navigate(SERVER + LOGIN)
  // An empty `next` gives status 400, 'elsewhere' a 200 with a step the shell doesn't know.
  // Neither clears the binding.
  for (const next of ['', 'elsewhere']) {
    server.next = next
    expect(await follow(answer())).toBe('login=error&reason=exchange_failed')
  }
  server.next = 'app'
  expect(await follow(answer())).toBe('the application')
})

it('finishes after a restart only where the system can keep the secret', async () => {
  const keeping = signIn({ secureStorage: fakeSecureStorage() })
  keeping.navigate(SERVER + LOGIN)
  keeping.restart()
  expect(await keeping.follow(keeping.answer())).toBe('the application')

  const forgetful = signIn()
  forgetful.navigate(SERVER + LOGIN)
  expect(existsSync(forgetful.pendingFile)).toBe(false)
  forgetful.restart()
  expect(await forgetful.follow(forgetful.answer())).toBe('login=error&reason=oauth_binding_missing')
})

it('takes no link that is late, of another sign-in or for another server', async () => {
  vi.useFakeTimers()
  const { server, navigate, follow, answer, exchanges } = signIn()
  navigate(SERVER + LOGIN)
  const first = answer()
  navigate(SERVER + LOGIN)
  expect(await follow(first)).toBe('login=error&reason=oauth_binding_mismatch')
  // A mismatch leaves the binding in place, so the same sign-in can next be refused for its server
  // and then for its age.
  server.url = 'https://other.example'
  expect(await follow(answer())).toBe('login=error&reason=oauth_binding_mismatch')
  server.url = SERVER
  // The faked clock has stood still since `navigate`, so this lands exactly on `expiresAt`,
  // 600,000 ms later, which already counts as expired.
  vi.advanceTimersByTime(600_000)
  expect(await follow(answer())).toBe('login=error&reason=oauth_binding_missing')
  expect(exchanges).toEqual([])
})

// None of these has a usable token, since an empty one counts as absent, so each ends on the login
// page without an exchange.
it.each([
  [{ login: 'error', reason: 'denied & done' }, 'login=error&reason=denied%20%26%20done'],
  [{ login: 'error' }, 'login=error&reason='],
  [{ login: 'mfa' }, 'login=error&reason=oauth_binding_missing'],
  [{ handoff_token: '' }, 'login=error&reason=oauth_callback_invalid'],
])('tells the page why %j is no sign-in', async (query, shown) => {
  expect(await signIn().follow(query)).toBe(shown)
})
