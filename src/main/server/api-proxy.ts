import { fetchDesktopAPI } from './api-transport'
import { NO_ANSWER_HEADER } from '../../shared/no-answer'
import { parseUrl } from '../addresses'
import { plainText } from '../plain-text'
import type { Platform } from '../platform'

const UPSTREAM_IDLE_TIMEOUT_MS = 120_000

/** These headers describe the encoded body, which the HTTP client has decoded. */
const STALE_RESPONSE_HEADERS = ['content-encoding', 'content-length', 'transfer-encoding']
const COOKIE_RESPONSE_HEADERS = ['set-cookie', 'set-cookie2']
const LOGOUT_PATH = '/api/v1/auth/logout'
/**
 * Requests without a time limit: the server packs or unpacks a whole bot before it answers. After a time-out, the user
 * would import the bot a second time.
 */
const BACKUP_PATH = /\/bots\/(backup\/import(\/preview)?|[^/]+\/backup\/export)$/

/** The server's address for a path of the page, undefined when it would leave the server's API. */
export function resolveUpstreamTarget(baseUrl: string, pathname: string, search: string): string | undefined {
  const base = parseUrl(baseUrl)
  if (!base) return undefined
  const basePath = base.pathname.replace(/\/$/, '')
  let target: URL
  try {
    target = new URL(`${basePath}${pathname}${search}`, base.origin)
  } catch {
    return undefined
  }
  if (target.origin !== base.origin || !target.pathname.startsWith(`${basePath}/api/`)) return undefined
  return target.href
}

/** Aborts after `ms` without a poke. */
function createIdleWatchdog(controller: AbortController, ms: number) {
  let timer: ReturnType<typeof setTimeout> | undefined
  const clear = () => clearTimeout(timer)
  function poke() {
    clear()
    timer = setTimeout(() => controller.abort(new Error(`tavro-app upstream idle for ${ms}ms`)), ms)
  }
  return { poke, clear }
}

export interface ApiProxy {
  forwardApiRequest(request: Request, baseUrl: string): Promise<Response>
  /** Ends every forwarded request, streams included: their page has gone. */
  abortLiveUpstreamRequests(reason?: string): void
}

/** Carries the page's API calls to the server and the answers back. The sign-in cookies stay on this side. */
export function createApiProxy(
  platform: Pick<Platform, 'fetch' | 'clearCookies'>,
  { idleMs = UPSTREAM_IDLE_TIMEOUT_MS }: { idleMs?: number } = {},
): ApiProxy {
  const liveUpstreamControllers = new Set<AbortController>()

  async function forwardApiRequest(request: Request, baseUrl: string): Promise<Response> {
    const { pathname, search } = new URL(request.url)
    const target = resolveUpstreamTarget(baseUrl, pathname, search)
    if (!target) return plainText(403, 'forbidden')

    const upstream = new AbortController()
    liveUpstreamControllers.add(upstream)
    const pageLeft = () => upstream.abort(request.signal.reason)
    request.signal.addEventListener('abort', pageLeft, { once: true })
    if (request.signal.aborted) pageLeft()
    const watchdog = createIdleWatchdog(upstream, idleMs)
    const noteActivity = BACKUP_PATH.test(pathname) ? watchdog.clear : watchdog.poke
    noteActivity()
    // Each piece of an upload that goes out counts as activity.
    const upload = request.body && takeUpload(request.body, noteActivity)
    const settle = () => {
      watchdog.clear()
      upload?.abandon()
      liveUpstreamControllers.delete(upstream)
      request.signal.removeEventListener('abort', pageLeft)
    }

    const isSignOut = request.method === 'POST' && isLogout(baseUrl, target)
    let answer: Response
    try {
      answer = await fetchDesktopAPI(platform, baseUrl, target, {
        method: request.method,
        headers: request.headers,
        signal: upstream.signal,
        ...(upload && { body: upload.body, duplex: 'half' }),
      })
    } catch (error) {
      settle()
      return plainText(
        502,
        `tavro-app proxy error: ${error instanceof Error ? error.message : String(error)}`,
        { [NO_ANSWER_HEADER]: '1' },
      )
    } finally {
      // Also when the request failed: otherwise the next user of this computer would still be signed in.
      if (isSignOut)
        await platform
          .clearCookies(target)
          .catch((error: unknown) => console.error('[sign-out] clearing the cookies failed', error))
    }

    watchdog.poke()
    // A server that refuses the request doesn't read the rest of the upload.
    if (!answer.ok) upload?.abandon()
    const { status, statusText } = answer
    const headers = pageHeaders(answer.headers)
    if (!answer.body) {
      settle()
      return new Response(null, { status, statusText, headers })
    }
    const body = handOn(answer.body, {
      onChunk: watchdog.poke,
      onEnd: settle,
      onCancel: (reason) =>
        upstream.abort(reason instanceof Error ? reason : new Error(`renderer cancelled: ${String(reason)}`)),
    })
    return new Response(body, { status, statusText, headers })
  }

  function abortLiveUpstreamRequests(reason = 'page navigation') {
    const controllers = [...liveUpstreamControllers]
    liveUpstreamControllers.clear()
    for (const controller of controllers) controller.abort(new Error(`tavro-app upstream aborted: ${reason}`))
  }

  return { forwardApiRequest, abortLiveUpstreamRequests }
}

function isLogout(baseUrl: string, target: string) {
  return new URL(target).pathname === new URL(baseUrl).pathname.replace(/\/$/, '') + LOGOUT_PATH
}

function pageHeaders(serverHeaders: Headers): Headers {
  const headers = new Headers(serverHeaders)
  for (const name of [...STALE_RESPONSE_HEADERS, ...COOKIE_RESPONSE_HEADERS]) headers.delete(name)
  // Bots and workspaces supply bytes under "/api/": opened as a document, they must not run as the application.
  headers.append('Content-Security-Policy', 'sandbox')
  // Some answers hold keys and tokens, which would lie readable in the profile's cache, also after a sign-out.
  headers.set('Cache-Control', 'no-store')
  return headers
}

/**
 * Streams the page's upload. Once abandoned, the rest is dropped, but still taken from the browser: it shows no answer
 * before it has sent everything.
 */
function takeUpload(source: ReadableStream<Uint8Array>, onChunk: () => void) {
  const reader = source.getReader()
  let isAbandoned = false
  function abandon() {
    isAbandoned = true
    reader.cancel().catch(() => {})
  }
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const { done, value } = await reader.read()
        // If the body ended early, the HTTP client would take the request for broken, and drop the answer.
        if (isAbandoned) return await new Promise<never>(() => {})
        if (done) return controller.close()
        onChunk()
        controller.enqueue(value)
      },
      cancel: abandon,
    },
    { highWaterMark: 0 },
  )
  return { body, abandon }
}

interface AnswerListeners {
  onChunk: () => void
  /** Called at the end, at a failure or when the page gives up. */
  onEnd: () => void
  onCancel: (reason: unknown) => void
}

/**
 * Passes the answer on, one chunk for each that the page asks for: a slow page slows the server instead of filling
 * memory.
 */
function handOn(source: ReadableStream<Uint8Array>, { onChunk, onEnd, onCancel }: AnswerListeners) {
  const reader = source.getReader()
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          const { done, value } = await reader.read()
          if (done) {
            onEnd()
            controller.close()
          } else {
            onChunk()
            controller.enqueue(value)
          }
        } catch (error) {
          onEnd()
          controller.error(error)
        }
      },
      cancel(reason) {
        onCancel(reason)
        onEnd()
        return reader.cancel(reason).catch(() => {})
      },
    },
    { highWaterMark: 0 },
  )
}
