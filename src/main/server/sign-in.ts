import { createHash, randomBytes } from 'node:crypto'
import { originOf, parseUrl } from '../addresses'
import { fetchDesktopAPI } from './api-transport'
import type { Navigation, Platform } from '../platform'
import { createSealedText } from '../sealed-text'
import { dispatchRendererNavigate } from '../window/renderer-navigation'
import type { DeepLinkContext, Shell } from '../shell'

const DESKTOP_RETURN_TO = 'tavro-cloud://auth/callback'
const OAUTH_LOGIN_PATH = /^\/api\/v1\/auth\/oauth\/[^/]+\/login$/
const DESKTOP_CHALLENGE_PARAM = 'desktop_challenge'
const PENDING_OAUTH_TTL_MS = 600_000
const PENDING_OAUTH_FILENAME = 'desktop-oauth-pending.bin'

/** A sign-in that went out to the browser: only the holder of the verifier can finish it. */
interface PendingBinding {
  verifier: string
  challenge: string
  baseOrigin: string
  expiresAt: number
}

type BindingStore = ReturnType<typeof createBindingStore>

/** The sign-in under way, at most one. The browser may have to start the application again with the answer. */
function createBindingStore(platform: Platform) {
  const name = 'desktop oauth binding'
  const kept = createSealedText(platform, PENDING_OAUTH_FILENAME, name)

  return {
    save: (binding: PendingBinding) => kept.save(JSON.stringify(binding)),
    load(): PendingBinding | undefined {
      const text = kept.load()
      try {
        const saved: unknown = text && JSON.parse(text)
        if (isPendingBinding(saved)) return saved
      } catch (error) {
        console.error(`failed to restore ${name}`, error)
      }
      return undefined
    },
    clear: kept.clear,
  }
}

function isPendingBinding(value: unknown): value is PendingBinding {
  if (typeof value !== 'object' || value === null) return false
  const { verifier, challenge, baseOrigin, expiresAt } = value as PendingBinding
  return (
    [verifier, challenge, baseOrigin].every((text) => typeof text === 'string') &&
    typeof expiresAt === 'number'
  )
}

function isOAuthLoginUrl(raw: string, baseOrigin: string): boolean {
  const url = parseUrl(raw)
  return url !== undefined && originOf(raw) === baseOrigin && OAUTH_LOGIN_PATH.test(url.pathname)
}

/** The sign-in's address for the system browser: it comes back to this application, and to no other. */
function toExternalOAuthUrl(raw: string, bindings: BindingStore): string {
  const url = new URL(raw)
  const verifier = randomBytes(32).toString('base64url')
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  bindings.save({ verifier, challenge, baseOrigin: url.origin, expiresAt: Date.now() + PENDING_OAUTH_TTL_MS })
  url.searchParams.set('return_to', DESKTOP_RETURN_TO)
  url.searchParams.set('web_origin', url.origin)
  url.searchParams.set(DESKTOP_CHALLENGE_PARAM, challenge)
  return url.href
}

/**
 * Exchanges the browser's token for the session's cookies. Answers the next step, or nothing when the server refuses.
 */
async function exchangeHandoffToken(
  platform: Platform,
  baseUrl: string,
  handoffToken: string,
  verifier: string,
): Promise<'app' | 'mfa' | undefined> {
  try {
    const base = baseUrl.replace(/\/$/, '')
    const response = await fetchDesktopAPI(platform, base, `${base}/api/v1/auth/oauth/desktop-exchange`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ handoff_token: handoffToken, desktop_verifier: verifier }),
    })
    if (!response.ok) {
      void response.body?.cancel().catch(() => {})
      return undefined
    }
    const { next } = (await response.json()) as { next?: unknown }
    return next === 'app' || next === 'mfa' ? next : undefined
  } catch (error) {
    console.error('desktop oauth exchange failed', error)
    return undefined
  }
}

/** Sign-in through a provider in the system browser. Provides `shell.signIn`. */
export function registerSignIn(shell: Shell) {
  const { platform, server, chat } = shell
  const bindings = createBindingStore(platform)

  /** The server's address of a provider's sign-in, if `url` is one. */
  function serverAddress(url: string): string | undefined {
    if (isOAuthLoginUrl(url, platform.pageOrigin)) {
      const { pathname, search } = new URL(url)
      return server.upstreamBaseUrl() + pathname + search
    }
    return isOAuthLoginUrl(url, server.upstreamOrigin()) ? url : undefined
  }

  async function complete(link: URL, token: string, context: DeepLinkContext) {
    const fail = (reason: string) => context.loadLogin(`login=error&reason=${reason}`)
    const binding = bindings.load()
    if (!binding || binding.expiresAt <= Date.now()) {
      if (binding) bindings.clear()
      return fail('oauth_binding_missing')
    }
    const challenge = link.searchParams.get(DESKTOP_CHALLENGE_PARAM) ?? ''
    if (challenge !== binding.challenge || originOf(context.baseUrl) !== binding.baseOrigin) {
      return fail('oauth_binding_mismatch')
    }
    const next = await exchangeHandoffToken(platform, context.baseUrl, token, binding.verifier)
    // After a failure the same link may be tried again.
    if (!next) return fail('exchange_failed')
    bindings.clear()
    if (next === 'app') context.loadApp()
    else context.loadLogin('login=mfa')
  }

  async function openInBrowser(url: string) {
    try {
      await platform.openExternal(url)
    } catch (error) {
      // The page would go on waiting for a browser that never opened.
      const window = chat.current()
      if (window) dispatchRendererNavigate(window, '/login?login=error&reason=browser_unavailable')
      throw error
    }
  }

  shell.signIn = {
    handOffOAuthNavigation(navigation: Navigation, url: string) {
      const address = serverAddress(url)
      if (!address) return false
      navigation.preventDefault()
      void openInBrowser(toExternalOAuthUrl(address, bindings))
      return true
    },
    async handleDeepLink(raw, context) {
      const link = new URL(raw)
      const token = link.searchParams.get('handoff_token')
      if (token) return await complete(link, token, context)
      const login = link.searchParams.get('login')
      if (login === 'error') {
        const reason = encodeURIComponent(link.searchParams.get('reason') ?? '')
        return context.loadLogin(`login=error&reason=${reason}`)
      }
      // A second factor is asked for only after the exchange, which needs a token.
      const reason = login === 'mfa' ? 'oauth_binding_missing' : 'oauth_callback_invalid'
      context.loadLogin(`login=error&reason=${reason}`)
    },
  }
}
