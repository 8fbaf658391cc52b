import { readFile } from 'node:fs/promises'
import { extname, join, resolve, sep } from 'node:path'
import { APP_ORIGIN, originOf, parseUrl } from '../addresses'
import type { ApiProxy } from './api-proxy'
import { plainText } from '../plain-text'
import type { PageRequest, Platform } from '../platform'

const DOCUMENT_ENTRY_PATHS = ['/', '/index.html', '/login']
const NOT_FOUND_QUERY = 'notFound'
const DEFAULT_MIME_TYPE = 'application/octet-stream'
/** Caching for files whose names contain a hash. The browser then also keeps a script's compiled code. */
const KEPT_FOR_GOOD = { 'Cache-Control': 'max-age=31536000, immutable' }

const MIME_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.map': 'application/json; charset=utf-8',
  '.ico': 'image/x-icon',
  '.txt': 'text/plain; charset=utf-8',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
}

/** The proxy refuses a request unless both its frame and the top frame have the page's origin. */
export function shouldBlockAppAPIRequest({ url, frame }: PageRequest, pageOrigin = APP_ORIGIN): boolean {
  if (!url.startsWith(pageOrigin.slice(0, pageOrigin.indexOf(':') + 1))) return false
  const address = parseUrl(url)
  if (!address) return true
  if (!address.pathname.startsWith('/api/')) return false
  return [originOf(url), frame?.origin, frame?.top?.origin].some((origin) => origin !== pageOrigin)
}

export interface AppProtocolOptions {
  /** Read at each request, so that a newly chosen server gets the next one. */
  baseUrl: () => string
  rendererDir: string
  proxy: ApiProxy
}

/** Serves the page's own origin: its files, and below "/api/" the server. */
export function installAppProtocol(platform: Platform, { baseUrl, rendererDir, proxy }: AppProtocolOptions) {
  const { pageOrigin } = platform

  async function answer(request: Request): Promise<Response> {
    const address = parseUrl(request.url)
    if (!address) return plainText(400, 'bad request')
    if (originOf(request.url) !== pageOrigin) return plainText(404, 'not found')
    if (address.pathname.startsWith('/api/')) return await proxy.forwardApiRequest(request, baseUrl())
    const wantsDocument = request.headers.get('accept')?.includes('text/html')
    if (wantsDocument && !DOCUMENT_ENTRY_PATHS.includes(address.pathname)) {
      const query = `${NOT_FOUND_QUERY}=${encodeURIComponent(decodedPath(address.pathname))}`
      return new Response(null, { status: 302, headers: { Location: `${pageOrigin}/?${query}` } })
    }
    return await serveStaticFile(address.pathname, rendererDir)
  }

  platform.serve(answer, (request) => shouldBlockAppAPIRequest(request, pageOrigin))
}

async function serveStaticFile(pathname: string, rendererDir: string): Promise<Response> {
  try {
    const root = resolve(rendererDir)
    const requested = resolve(root, decodeURIComponent(pathname).replace(/^\/+/, ''))
    if (requested !== root && !requested.startsWith(root + sep)) return plainText(403, 'forbidden')
    // Every path without an extension is a route of the page.
    const isFile = extname(requested) !== ''
    const file = isFile ? requested : join(root, 'index.html')
    const content = await readFile(file).catch(() => undefined)
    if (!content) return isFile ? plainText(404, 'not found') : plainText(500, 'renderer not staged')
    const type = MIME_TYPES[extname(file).toLowerCase()] ?? DEFAULT_MIME_TYPE
    const isHashed = file.startsWith(join(root, 'assets') + sep)
    return new Response(content, { headers: { 'Content-Type': type, ...(isHashed && KEPT_FOR_GOOD) } })
  } catch (error) {
    return plainText(500, `tavro-app static error: ${error instanceof Error ? error.message : String(error)}`)
  }
}

function decodedPath(pathname: string) {
  try {
    return decodeURIComponent(pathname)
  } catch {
    return pathname
  }
}
