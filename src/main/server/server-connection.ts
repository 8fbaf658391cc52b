import { trimmedText } from '../../shared/records'
import type { DesktopServerStatus, ServerConnectResult, ServerProbeResult } from '../../shared/bridge'
import { originOf } from '../addresses'
import { readJsonFile, writeJsonFile } from '../json-file'

const SERVER_PROBE_TIMEOUT_MS = 5000
const DEFAULT_BASE_URL = 'http://localhost:18080'

const UNSUPPORTED_PROTOCOL = 'Server URL must use http or https'
const LOOPBACK_HOST = /^(?:(?:localhost|0\.0\.0\.0|\[::1\])(?=[:/]|$)|127\.)/i
const HAS_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i

/**
 * Turns a server's address, as a user may write it, into an API base: http(s), a path ending in "/api", nothing after
 * it.
 */
export function normalizeBaseUrl(raw: string): string {
  const text = raw.trim()
  if (!text) throw new Error('Server URL is required')
  const url = new URL(
    HAS_SCHEME.test(text) ? text : `${LOOPBACK_HOST.test(text) ? 'http' : 'https'}://${text}`,
  )
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new Error(UNSUPPORTED_PROTOCOL)
  url.hash = ''
  url.search = ''
  const path = url.pathname.replace(/\/$/, '')
  url.pathname = path.endsWith('/api') ? path : `${path}/api`
  return url.href.replace(/\/$/, '')
}

/** The first candidate that isn't blank. */
function resolveDesktopBaseUrl(candidates: readonly (string | undefined)[]): string {
  return normalizeBaseUrl(candidates.find((candidate) => candidate?.trim()) ?? '')
}

export function normalizeServerInput(raw: unknown): ServerProbeResult {
  const input = trimmedText(raw)
  if (!input) return { ok: false, baseUrl: '', error: 'required' }
  try {
    return { ok: true, baseUrl: normalizeBaseUrl(input) }
  } catch (error) {
    const unsupported = error instanceof Error && error.message.includes('http or https')
    return { ok: false, baseUrl: input, error: unsupported ? 'unsupported-protocol' : 'invalid-url' }
  }
}

/** Checks that a Tavro server answers at the address. Sends no cookies, since the address may be anybody's. */
export async function probeServerBaseUrl(
  baseUrl: string,
  request: typeof fetch = fetch,
  timeoutMs = SERVER_PROBE_TIMEOUT_MS,
): Promise<ServerProbeResult> {
  const abort = new AbortController()
  const timer = setTimeout(() => abort.abort(), timeoutMs)
  try {
    const response = await request(`${baseUrl}/ping`, {
      headers: { Accept: 'application/json' },
      signal: abort.signal,
    })
    if (!response.ok) {
      void response.body?.cancel().catch(() => {})
      return { ok: false, baseUrl, error: 'http-error', status: response.status }
    }
    const body = (await response.json().catch(() => undefined)) as { status?: unknown } | null | undefined
    if (body?.status !== 'ok') return { ok: false, baseUrl, error: 'invalid-response' }
    // The address may have led on to another one, such as that with https. Later calls follow no redirect.
    const [, answering = baseUrl] = /^(.+\/api)\/ping\b/.exec(response.url) ?? []
    const losesEncryption = baseUrl.startsWith('https:') && !answering.startsWith('https:')
    return { ok: true, baseUrl: losesEncryption ? baseUrl : answering }
  } catch (error) {
    const timedOut = abort.signal.aborted || (error instanceof Error && error.name === 'AbortError')
    return { ok: false, baseUrl, error: timedOut ? 'timeout' : 'unreachable' }
  } finally {
    clearTimeout(timer)
  }
}

export interface ServerConnectionOptions {
  /** Holds the address last chosen on the connect page. */
  profilePath: string
  packaged: boolean
  /** The address fixed by the build, or empty. */
  buildBaseUrl: string
  environment: Record<string, string | undefined>
  /** Asks the user, if need be, before another server takes the place of the present one. */
  mayChangeServer?: () => Promise<boolean>
  /** Called after a change of server, to check this computer's runtime connection, which belongs to one server. */
  onServerChanged: () => Promise<unknown>
  probe?: (baseUrl: string) => Promise<ServerProbeResult>
}

export type ServerConnection = ReturnType<typeof createServerConnection>

/** Knows which server this client works with. The address is worked out at each call, since it can change. */
export function createServerConnection(options: ServerConnectionOptions) {
  const { profilePath, packaged, buildBaseUrl, environment, mayChangeServer, onServerChanged } = options
  const probe = options.probe ?? ((baseUrl: string) => probeServerBaseUrl(baseUrl))
  let sessionBaseUrlOverride = ''

  function readProfileBaseUrl(): string {
    try {
      const profile = readJsonFile(profilePath) as { baseUrl?: unknown } | null | undefined
      const baseUrl = profile?.baseUrl
      return typeof baseUrl === 'string' && baseUrl.trim() ? normalizeBaseUrl(baseUrl) : ''
    } catch (error) {
      console.error('failed to read remote desktop profile', error)
      return ''
    }
  }

  function writeProfileBaseUrl(baseUrl: string) {
    writeJsonFile(profilePath, { baseUrl }, 2)
  }

  function getDesktopApiBaseUrl(): string {
    const settings = [
      sessionBaseUrlOverride,
      environment.TAVRO_DESKTOP_BASE_URL,
      buildBaseUrl,
      environment.TAVRO_WEB_PROXY_TARGET,
      environment.TAVRO_DEV_API_URL,
    ]
    // This runs for every forwarded request, so the file is read only if no setting decides.
    const decided = settings.some((setting) => setting?.trim())
    return resolveDesktopBaseUrl(decided ? settings : [readProfileBaseUrl(), DEFAULT_BASE_URL])
  }

  /** Base URL of the server; it may end in a path. */
  const upstreamBaseUrl = () => getDesktopApiBaseUrl().replace(/\/api$/, '')
  const upstreamOrigin = () => originOf(upstreamBaseUrl())

  function getDesktopServerStatus(): DesktopServerStatus {
    return {
      baseUrl: getDesktopApiBaseUrl(),
      publicOrigin: upstreamOrigin(),
      managed: packaged || Boolean(environment.TAVRO_DESKTOP_BASE_URL?.trim() || buildBaseUrl.trim()),
    }
  }

  const probeConfiguredServer = () => probe(getDesktopApiBaseUrl())

  async function connectToServer(raw: unknown): Promise<ServerConnectResult> {
    const previous = getDesktopApiBaseUrl()
    const input = normalizeServerInput(raw)
    if (!input.ok) return input
    const answer = await probe(input.baseUrl)
    if (!answer.ok) return answer
    const { baseUrl } = answer
    const changed = baseUrl !== previous
    if (changed && (await mayChangeServer?.()) === false)
      return { ok: true, baseUrl: previous, changed: false }
    writeProfileBaseUrl(baseUrl)
    sessionBaseUrlOverride = baseUrl
    if (changed) await onServerChanged()
    return { ok: true, baseUrl, changed }
  }

  return {
    readProfileBaseUrl,
    writeProfileBaseUrl,
    getDesktopApiBaseUrl,
    upstreamBaseUrl,
    upstreamOrigin,
    getDesktopServerStatus,
    probeConfiguredServer,
    connectToServer,
  }
}
