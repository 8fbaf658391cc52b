/** Sign-in and sign-out. The session itself lives in a cookie that the page never sees. */
import {
  getPublicOrigin,
  platformApiUrl,
  platformFetchUnscoped,
  resetUnauthorizedNotice,
} from '@/lib/api-client'
import { isRecord } from '@/utils/records'
import { forgetPerson, isSignOutOwed, oweSignOut } from '@/lib/auth-session'
import { jsonBody } from '@/lib/platform-api'
import {
  cancelPendingQueryCacheSave,
  clearQueryCache,
  removeQueryCacheFromDisk,
} from '@/lib/query-cache-persistence'

const SIGN_IN_TIMEOUT_MS = 30_000
const SIGN_OUT_TIMEOUT_MS = 5000

const post = (path: string, body: unknown, timeoutMs = SIGN_IN_TIMEOUT_MS) =>
  platformFetchUnscoped(path, { ...jsonBody('POST', body), signal: AbortSignal.timeout(timeoutMs) })

/** Posts a sign-in, and clears the former account's data before the caller goes on. */
async function signIn(path: string, body: unknown): Promise<Response> {
  const response = await post(path, body)
  if (response.ok) {
    oweSignOut(false)
    resetUnauthorizedNotice()
    clearQueryCache()
  }
  return response
}

export function loginWithPassword(identifier: string, password: string): Promise<Response> {
  const name = identifier.trim()
  return signIn('/auth/login', { [name.includes('@') ? 'email' : 'username']: name, password })
}

export const sendLoginEmailCode = (email: string, locale = '') =>
  post('/auth/email-code/send', { email, preferred_locale: locale })

export const verifyLoginEmailCode = (email: string, code: string) =>
  signIn('/auth/email-code/verify', { email, code })

export const verifyLoginMfa = (mfaToken: string, totpCode: string) =>
  signIn('/auth/verify-mfa', { mfa_token: mfaToken, totp_code: totpCode })

export const loginWithGoogleOneTap = (credential: string) =>
  signIn('/auth/oauth/google/one-tap', { credential })

/** Reads a public endpoint. Never fails: without an answer the page falls back to e-mail sign-in. */
async function probe(path: string): Promise<Record<string, unknown> | undefined> {
  try {
    const response = await platformFetchUnscoped(path, { signal: AbortSignal.timeout(SIGN_IN_TIMEOUT_MS) })
    const body: unknown = response.ok ? await response.json() : undefined
    return isRecord(body) ? body : undefined
  } catch {
    return undefined
  }
}

const withOrigin = (path: string) => `${path}?${new URLSearchParams({ origin: getPublicOrigin() })}`

export async function fetchGoogleOneTapConfig(): Promise<{ clientId: string; nonce: string } | null> {
  const answer = await probe(withOrigin('/auth/oauth/google/one-tap'))
  const { enabled, client_id: clientId, nonce } = answer ?? {}
  if (enabled !== true || typeof clientId !== 'string' || typeof nonce !== 'string') return null
  return clientId && nonce ? { clientId, nonce } : null
}

export async function fetchEnabledOAuthProviders(): Promise<string[]> {
  const providers = (await probe(withOrigin('/auth/oauth-providers')))?.providers
  return (Array.isArray(providers) ? providers : [])
    .map((item: unknown) => {
      if (typeof item === 'string') return item
      return isRecord(item) && item.provider ? String(item.provider) : ''
    })
    .filter(Boolean)
    .map((name) => name.toUpperCase())
}

export type SaaSAuthConfig = {
  loginMethod: 'password' | 'email'
  /** The server did not answer, so it may want the other method. */
  unanswered?: true
}

export async function fetchSaaSAuthConfig(): Promise<SaaSAuthConfig> {
  const answer = await probe('/auth/config')
  if (!answer) return { loginMethod: 'email', unanswered: true }
  return { loginMethod: answer.login_method === 'password' ? 'password' : 'email' }
}

/** Leaves the page for the provider. The desktop shell opens that in the user's own browser instead. */
export function startOAuthSignIn(provider: string, returnTo = `${window.location.origin}/login`) {
  cancelPendingQueryCacheSave()
  removeQueryCacheFromDisk()
  const path = platformApiUrl(`/auth/oauth/${encodeURIComponent(provider.toLowerCase())}/login`)
  const address = new URL(path, getPublicOrigin())
  address.searchParams.set('return_to', returnTo)
  window.location.assign(address.href)
}

/** Whether a user is signed in. A failed check finds nobody. */
export async function isPlatformSessionValid(): Promise<boolean> {
  if (isSignOutOwed() && !(await endSession())) return false
  const signal = AbortSignal.timeout(SIGN_IN_TIMEOUT_MS)
  const response = await platformFetchUnscoped('/users/me', { signal }).catch(() => undefined)
  return response?.ok ?? false
}

/** Tells the server of the sign-out, and resolves to whether it has heard. */
async function endSession(): Promise<boolean> {
  oweSignOut(true)
  const response = await post('/auth/logout', {}, SIGN_OUT_TIMEOUT_MS).catch(() => undefined)
  const heard = response !== undefined && (response.ok || response.status === 401)
  if (heard) oweSignOut(false)
  return heard
}

/** Signs out. The page always ends on the sign-in page, also when the server can't be told. */
export async function performLogout(returnTo = '') {
  await endSession()
  await forgetPerson(returnTo ? `/login?return_to=${encodeURIComponent(returnTo)}` : '/login')
}
