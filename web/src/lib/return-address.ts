/** The address to which the sign-in page leads back, and which addresses are allowed there. */
import type { RouteLocationRaw, Router } from 'vue-router'
import { isAtOrBelow } from '@/utils/paths'
import { queryText } from '@/utils/query-values'

const MAX_RETURN_TO_LENGTH = 2048
const DISALLOWED_PREFIXES = [
  '/login',
  '/oauth',
  '/connect',
  '/onboarding',
  '/providers/connect',
  '/api',
  '/dev',
]
// A made-up origin, only there to parse a relative address.
const BASE_ORIGIN = 'https://in-app.invalid'

/** Writes a path as the router matches it: in any case, and without a trailing slash. */
export const normalizeRoutePath = (pathname: string) => pathname.toLowerCase().replace(/\/+$/, '') || '/'

function parseInAppAddress(text: string): URL | undefined {
  // eslint-disable-next-line no-control-regex
  if (!text.startsWith('/') || text.startsWith('//') || /[\\\u0000-\u001f\u007f]/.test(text)) return undefined
  let url: URL
  try {
    url = new URL(text, BASE_ORIGIN)
  } catch {
    return undefined
  }
  if (url.origin !== BASE_ORIGIN || url.pathname.includes('//')) return undefined
  const path = normalizeRoutePath(url.pathname)
  return DISALLOWED_PREFIXES.some((prefix) => isAtOrBelow(path, prefix)) ? undefined : url
}

export function toReturnToParam(raw: unknown): string | undefined {
  const text = queryText(raw)
  if (!text || text.length > MAX_RETURN_TO_LENGTH) return undefined
  const url = parseInAppAddress(text)
  if (!url) return undefined
  try {
    // Encoded letters and slashes must not smuggle in a refused path.
    if (!parseInAppAddress(decodeURIComponent(url.pathname))) return undefined
  } catch {
    return undefined
  }
  const address = url.pathname + url.search + url.hash
  return address === '/' ? undefined : address
}

export function buildLoginRedirect(target: unknown): RouteLocationRaw {
  const returnTo = toReturnToParam(target)
  return returnTo ? { path: '/login', query: { return_to: returnTo } } : { path: '/login' }
}

/** Pages that deal with a signed-out user themselves. */
const OPEN_TO_EVERYBODY = ['/login', '/connect', '/invite/accept']

export function shouldRedirectOnUnauthorized(currentPath: unknown): boolean {
  if (typeof currentPath !== 'string' || !currentPath) return true
  const path = normalizeRoutePath(currentPath)
  return !OPEN_TO_EVERYBODY.includes(path) && !isAtOrBelow(path, '/oauth')
}

interface ActiveAddress {
  path: string
  fullPath: string
  returnTo: unknown
}

/** The address where the user is. During the first navigation, the page's own address tells where they are going. */
export function activeAddress(router: Router): ActiveAddress | undefined {
  const route = router.currentRoute.value
  if (!Array.isArray(route.matched) || route.matched.length > 0) {
    return { path: route.path, fullPath: route.fullPath, returnTo: route.query.return_to }
  }
  const { protocol, pathname, search, hash } = window.location
  if (!/^https?:$/.test(protocol)) return undefined
  const returnTo = new URLSearchParams(search).get('return_to')
  return { path: pathname, fullPath: pathname + search + hash, returnTo }
}

/** Where to return after a sign-in. On the sign-in and onboarding pages, that is where the user was already going. */
export function resolveActiveReturnTarget(router: Router): string | undefined {
  const address = activeAddress(router)
  if (!address) return undefined
  if (!['/login', '/onboarding'].includes(normalizeRoutePath(address.path))) return address.fullPath
  return queryText(address.returnTo) || undefined
}

export const loginRedirectForCurrentRoute = (router: Router) =>
  buildLoginRedirect(resolveActiveReturnTarget(router))
