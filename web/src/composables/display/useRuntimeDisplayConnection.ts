/** The socket of a cloud runtime's desktop. Each pane has its own: an RFB stream can't change its reader midway. */
import type { RuntimeDisplaySession } from '@tavro/sdk'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { getCurrentTeamId, getPublicOrigin, getWsAuthMode, requestWsTicket } from '@/lib/api-client'
import { apiErrorCorrelation, apiErrorStatus, type CorrelationIds } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { backoffMs } from '@shared/backoff'
import { buildTokenSubprotocol, defaultFetchDisplaySession, runtimeGatewayWsUrl } from './runtime-gateway'
import type { DisplayStatus } from './types'

const SOCKET_IDLE_HOLD_MS = 30_000
/**
 * `undefined` is in the type so that a failure without a status can be looked up; it isn't in the
 * set, so it doesn't match.
 */
const GATEWAY_STATUSES = new Set<number | undefined>([502, 503, 504])

export interface RuntimeDisplayOptions {
  fetchDisplaySession?: (botId: string, signal: AbortSignal) => Promise<RuntimeDisplaySession>
  fetchWsTicket?: () => Promise<string>
  origin?: string
}

/** Whether the network or the server is down: unlike a refusal, that passes. */
const isOutage = (failure: unknown) =>
  failure instanceof TypeError || GATEWAY_STATUSES.has(apiErrorStatus(failure))

/**
 * Mints a session, fetches a ticket if the auth mode asks for one, and opens the socket. Each
 * acquisition has its own abort signal for its requests and listeners, so aborting it silences
 * whatever it left behind. Panes count themselves in and out with `addRef` and `removeRef`: at
 * zero no retry is scheduled, and a connected socket closes after the idle hold.
 */
export class RuntimeDisplayConnection {
  /**
   * `connecting` lasts until the socket's `open` event, not just until the socket exists.
   */
  readonly status = ref<DisplayStatus>('idle')
  readonly unavailableReason = ref('')
  readonly errorDetails = shallowRef<CorrelationIds>()
  readonly sessionId = ref('')
  /** Set before the socket opens: an RFB client that comes later misses the server's greeting. */
  readonly socket = shallowRef<WebSocket>()

  readonly #options: RuntimeDisplayOptions
  #refs = 0
  /**
   * Shared by callers that come while it runs, so that they mint one session between them.
   */
  #acquirePromise: Promise<boolean> | undefined
  /** Ends the requests and the socket listeners of the latest acquisition. */
  #abort = new AbortController()
  #retries = 0
  #retryTimer: ReturnType<typeof setTimeout> | undefined
  #idleTimer: ReturnType<typeof setTimeout> | undefined

  constructor(
    readonly botId: string,
    options: RuntimeDisplayOptions = {},
  ) {
    this.#options = options
  }

  addRef() {
    this.#refs += 1
    clearTimeout(this.#idleTimer)
  }

  removeRef() {
    this.#refs = Math.max(0, this.#refs - 1)
    if (this.#refs > 0) return
    // An unfinished attempt isn't held. This has to come before the new idle timer, because
    // `#stop` clears that timer too.
    if (this.status.value === 'connecting') this.disconnect()
    // A pending retry would open a socket that no pane shows.
    clearTimeout(this.#retryTimer)
    clearTimeout(this.#idleTimer)
    this.#idleTimer = setTimeout(() => this.disconnect(), SOCKET_IDLE_HOLD_MS)
  }

  /** Connects if need be. Resolves to whether there is a socket, open or opening. Never fails. */
  async acquireConnection(): Promise<boolean> {
    // Comes before the early returns, since the pending close would cut the connection that they
    // hand out.
    clearTimeout(this.#idleTimer)
    if (this.socket.value && this.status.value === 'connected') return true
    if (this.#acquirePromise) return this.#acquirePromise
    this.#stop()
    this.#abort = new AbortController()
    const { signal } = this.#abort
    this.#acquirePromise = this.#doAcquire(signal).finally(() => {
      // After an abort the field may already hold the promise of a newer acquisition, which must
      // stay.
      if (!signal.aborted) this.#acquirePromise = undefined
    })
    return this.#acquirePromise
  }

  disconnect() {
    this.#stop()
    this.status.value = 'disconnected'
  }

  inputReady(): boolean {
    return this.socket.value?.readyState === WebSocket.OPEN
  }

  /**
   * Drops the data unless the socket is open; while it connects, the browser's own `send` would
   * throw.
   */
  send(data: string | BufferSource) {
    if (this.inputReady()) this.socket.value?.send(data)
  }

  /**
   * Checks the signal after each wait, so an aborted run never opens a socket. A failure while
   * `#retries` is 0 is final, even in an outage: only a connection that was cut before is tried
   * again.
   */
  async #doAcquire(signal: AbortSignal): Promise<boolean> {
    const { fetchDisplaySession = defaultFetchDisplaySession, fetchWsTicket = requestWsTicket } =
      this.#options
    this.status.value = 'connecting'
    this.unavailableReason.value = ''
    this.errorDetails.value = undefined
    try {
      const session = await fetchDisplaySession(this.botId, signal)
      signal.throwIfAborted()
      const wsTicket = getWsAuthMode() === 'ticket' ? await fetchWsTicket() : ''
      // The ticket request takes no signal, so an abort during it shows only here.
      signal.throwIfAborted()
      this.#openSocket(session, wsTicket, signal)
      return true
    } catch (error) {
      // Whoever aborted has set the status since, or begun a newer acquisition; writing here would
      // overwrite that.
      if (signal.aborted) return false
      this.#cleanupSocket()
      this.status.value = 'unavailable'
      this.errorDetails.value = apiErrorCorrelation(error)
      this.unavailableReason.value = resolveApiErrorMessage(error, '')
      // The outage that cut the socket may still last.
      if (this.#retries > 0 && isOutage(error)) this.#scheduleRetry()
      return false
    }
  }

  #openSocket(
    { session_id: sessionId, token }: RuntimeDisplaySession,
    wsTicket: string,
    signal: AbortSignal,
  ) {
    const origin = this.#options.origin ?? getPublicOrigin()
    const url = runtimeGatewayWsUrl(sessionId, origin, { wsTicket, teamId: getCurrentTeamId() })
    const socket = new WebSocket(url, [buildTokenSubprotocol(token)])
    socket.binaryType = 'arraybuffer'
    // The signal removes the listeners on `#stop`; the comparison also mutes a socket that
    // `#cleanupSocket` has dropped.
    const listen = (type: keyof WebSocketEventMap, handle: () => void) =>
      socket.addEventListener(type, () => this.socket.value === socket && handle(), { signal })

    listen('open', () => {
      this.#retries = 0
      this.status.value = 'connected'
    })
    listen('error', () => {
      // On an open socket the status is left to the `close` event that follows an error.
      if (this.status.value !== 'connected') this.status.value = 'unavailable'
    })
    listen('close', () => {
      this.status.value = 'disconnected'
      this.socket.value = undefined
      this.#scheduleRetry()
    })
    this.sessionId.value = sessionId
    // The listeners act only for this socket, so it must be set in the same synchronous run that
    // creates it, before an event can arrive.
    this.socket.value = socket
  }

  #scheduleRetry() {
    if (this.#refs === 0) return
    // The count is read before it grows: 0 waits 1 s, 1 waits 2 s, 2 waits 4 s, and so on up to 30
    // s.
    this.#retryTimer = setTimeout(() => this.acquireConnection(), backoffMs(this.#retries, 1000, 30_000))
    this.#retries += 1
  }

  #stop() {
    // Comes before the clean-up, so that closing the socket can't reach the `close` listener and
    // schedule a retry.
    this.#abort.abort()
    this.#acquirePromise = undefined
    clearTimeout(this.#retryTimer)
    clearTimeout(this.#idleTimer)
    this.#cleanupSocket()
  }

  #cleanupSocket() {
    const socket = this.socket.value
    this.socket.value = undefined
    this.sessionId.value = ''
    socket?.close()
  }
}

/**
 * Ends with the Vue scope, however many references are left. The caller still has to add its
 * reference and acquire.
 */
export function useRuntimeDisplayConnection(botId: string, options: RuntimeDisplayOptions = {}) {
  const connection = new RuntimeDisplayConnection(botId, options)
  onScopeDispose(() => connection.disconnect())
  return connection
}
