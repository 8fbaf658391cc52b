/**
 * Connects this computer to the server, and keeps it online for the team. The package `@tavroai/runtime` has the same
 * functions and can replace this file; only the package also does the bots' work on this computer.
 */
import { hostname } from 'node:os'
import type { WebSocket } from 'ws'
import { backoffMs } from '../../shared/backoff'

const CONNECT_PATH = '/tavro/runtimes/connect'
const HEARTBEAT_MS = 25_000
const LONGEST_RETRY_MS = 30_000
/** The server's close code for a key that it doesn't know, or no longer. */
const REFUSED = 1008

export interface RuntimeSessionConfig {
  serverUrl: string
  key: string
  teamId?: string
  /** The folder in which bots work. */
  workspaceBase: string
  /** Allows plain HTTP, which would show the key to the network. Only for a server on this computer. */
  insecureLocalhost: boolean
}

export interface RuntimeSessionCallbacks {
  onStatus: (status: string, error?: Error) => void
  warn: (message: string) => void
}

export function validateRuntimeKey(key: string) {
  if (!/^[\x21-\x7e]{16,512}$/.test(key)) throw new Error('the runtime key is not valid')
}

export function normalizeRuntimeTeamId(teamId: string): string {
  const id = teamId.trim()
  if (!/^[\w-]+$/.test(id)) throw new Error('the runtime team ID is not valid')
  return id
}

export function normalizeRuntimeServerUrl(raw: string): string {
  const url = new URL(raw.trim())
  url.search = ''
  url.hash = ''
  return url.href.replace(/\/+$/, '')
}

export class RuntimeSession {
  readonly #config: RuntimeSessionConfig
  readonly #callbacks: RuntimeSessionCallbacks
  readonly #stopping = new AbortController()

  constructor(config: RuntimeSessionConfig, callbacks: RuntimeSessionCallbacks) {
    if (!config.serverUrl.startsWith('https:') && !config.insecureLocalhost) {
      throw new Error('the server has to use https')
    }
    this.#config = config
    this.#callbacks = callbacks
  }

  /** Resolves when it is stopped, and fails when the server refuses the key. Until then it reconnects by itself. */
  async start(): Promise<void> {
    const { onStatus, warn } = this.#callbacks
    const { signal } = this.#stopping
    for (let failures = 0; !signal.aborted; failures++) {
      onStatus('connecting')
      const { wasConnected, code, error } = await this.#connect()
      if (signal.aborted) return
      if (code === REFUSED) throw new Error('The server does not accept the key of this computer.')
      if (wasConnected) failures = 0
      onStatus('disconnected', error)
      if (error) warn(`connection to the server lost: ${error.message}`)
      await pause(backoffMs(failures, 1000, LONGEST_RETRY_MS), signal)
    }
  }

  async stop(): Promise<void> {
    this.#stopping.abort()
  }

  /** Opens a connection, and resolves when it has ended. */
  async #connect(): Promise<{ wasConnected: boolean; code: number; error?: Error }> {
    const { serverUrl, key, teamId } = this.#config
    const { WebSocket } = await import('ws')
    const headers = { Authorization: `Bearer ${key}`, ...(teamId && { 'X-Team-ID': teamId }) }
    const socket = new WebSocket(serverUrl.replace(/^http/, 'ws') + CONNECT_PATH, {
      headers,
      handshakeTimeout: HEARTBEAT_MS,
    })
    const { signal } = this.#stopping
    const end = () => socket.terminate()
    signal.addEventListener('abort', end)
    if (signal.aborted) end()
    let wasConnected = false
    let error: Error | undefined
    socket.on('open', () => socket.send(JSON.stringify({ type: 'hello', hostname: hostname() })))
    // The server's first word says that it took the key.
    socket.once('message', () => {
      wasConnected = true
      this.#callbacks.onStatus('connected')
    })
    socket.on('error', (failure) => (error = failure))
    const stopHeartbeat = keepAlive(socket)
    const code = await new Promise<number>((resolve) => socket.on('close', resolve))
    stopHeartbeat()
    signal.removeEventListener('abort', end)
    return { wasConnected, code, error }
  }
}

/** Ends a connection that no longer answers: after sleep or a change of network, no event tells of that. */
function keepAlive(socket: WebSocket) {
  let hasAnswered = true
  socket.on('pong', () => (hasAnswered = true))
  const timer = setInterval(() => {
    if (!hasAnswered) return socket.terminate()
    hasAnswered = false
    if (socket.readyState === socket.OPEN) socket.ping()
  }, HEARTBEAT_MS)
  return () => clearInterval(timer)
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', finish)
      resolve()
    }
    const timer = setTimeout(finish, signal.aborted ? 0 : ms)
    signal.addEventListener('abort', finish)
  })
}
