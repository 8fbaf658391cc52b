import { parseUrl } from '../addresses'
import type { Platform } from '../platform'

const REPLACED_HEADERS = ['host', 'cookie', 'cookie2', 'origin', 'referer']

/** Whether `target` is an API address of the server at `baseUrl`. */
function isDesktopAPITarget(baseUrl: string, target: string): boolean {
  const base = parseUrl(baseUrl)
  const url = parseUrl(target)
  if (!base || !url) return false
  if (base.protocol !== 'http:' && base.protocol !== 'https:') return false
  if (base.username || base.password || base.search || base.hash) return false
  if (url.username || url.password || url.hash || url.origin !== base.origin) return false
  return url.pathname.startsWith(`${base.pathname.replace(/\/$/, '')}/api/`)
}

/**
 * Calls the server's API with the shell's cookies, as if from the server's own page. Every call with cookies goes
 * through it.
 */
export async function fetchDesktopAPI(
  platform: Pick<Platform, 'fetch'>,
  baseUrl: string,
  target: string,
  init: RequestInit = {},
): Promise<Response> {
  if (!isDesktopAPITarget(baseUrl, target)) {
    throw new Error('desktop API target outside configured deployment')
  }
  return await platform.fetch(target, {
    ...init,
    headers: serverHeaders(init.headers, new URL(baseUrl).origin),
  })
}

function serverHeaders(pageHeaders: HeadersInit | undefined, serverOrigin: string): Headers {
  const kept = [...new Headers(pageHeaders)].filter(
    ([name]) => !REPLACED_HEADERS.includes(name) && !name.startsWith('sec-fetch-'),
  )
  const headers = new Headers(kept)
  headers.set('Origin', serverOrigin)
  headers.set('Sec-Fetch-Site', 'same-origin')
  headers.set('Sec-Fetch-Mode', 'cors')
  headers.set('Sec-Fetch-Dest', 'empty')
  return headers
}
