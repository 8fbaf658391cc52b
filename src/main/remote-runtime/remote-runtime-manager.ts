import { rmSync } from 'node:fs'
import type { DesktopRuntimeConfig, DesktopRuntimeState } from '../../shared/bridge'
import { readJsonFile, writeJsonFile } from '../json-file'
import type { SecureStorage } from '../platform'
import {
  decodeEncryptedKey,
  normalizeDesktopServerUrl,
  normalizeRuntimeId,
  normalizeRuntimeName,
  parseStoredConfig,
  type StoredRuntimeConfig,
} from './remote-runtime-config'
import {
  normalizeRuntimeTeamId,
  RuntimeSession,
  type RuntimeSessionCallbacks,
  type RuntimeSessionConfig,
  validateRuntimeKey,
} from './runtime-session'

type Session = Pick<RuntimeSession, 'start' | 'stop'>

export interface RemoteRuntimeOptions {
  configPath: string
  /** Answers the current server, which can change: call it at each use. */
  currentServerUrl: () => string
  workspaceBase: string
  deviceName: string
  encryption: SecureStorage
  warn: (message: string, error?: unknown) => void
  createSession?: (config: RuntimeSessionConfig, callbacks: RuntimeSessionCallbacks) => Session
}

interface Prepared {
  session: Session
  key: string
  /** Identifies this connection, so that late reports of a former one are ignored. */
  token: object
}

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']

function isInsecureLocalhost(serverUrl: string): boolean {
  const { protocol, hostname } = new URL(serverUrl)
  return protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname)
}

/** Removes the key from an error's text, which is shown in the window and may be logged. */
function sanitizeError(error: unknown, key: string): string {
  return (error instanceof Error ? error.message : String(error)).replaceAll(key, '[redacted]')
}

/**
 * Manages this computer's only connection as a remote runtime. Operations run one after another, in the order of their
 * calls.
 */
export class DesktopRemoteRuntimeManager {
  readonly #options: RemoteRuntimeOptions
  readonly #deviceName: string
  readonly #listeners = new Set<{ call: (state: DesktopRuntimeState) => void }>()
  #state: DesktopRuntimeState
  #configured: { runtimeId: string; runtimeName: string } | undefined
  #active: (Prepared & { run: Promise<void> }) | undefined
  #operations: Promise<unknown> = Promise.resolve()

  constructor(options: RemoteRuntimeOptions) {
    this.#options = options
    this.#deviceName = options.deviceName.trim() || 'Tavro Desktop'
    this.#state = { enabled: false, status: 'disabled', deviceName: this.#deviceName }
  }

  runtimeState(): DesktopRuntimeState {
    return { ...this.#state }
  }

  onStateChanged(listener: (state: DesktopRuntimeState) => void): () => void {
    const entry = { call: listener }
    this.#listeners.add(entry)
    return () => void this.#listeners.delete(entry)
  }

  restore(): Promise<DesktopRuntimeState> {
    return this.#enqueue(() => this.#restoreStored())
  }

  configure(config: DesktopRuntimeConfig | null): Promise<DesktopRuntimeState> {
    const copy = config && { ...config }
    return this.#enqueue(() => (copy ? this.#connect(copy) : this.#remove()))
  }

  setPaused(paused: boolean): Promise<DesktopRuntimeState> {
    return this.#enqueue(async () => {
      const stored = this.#readForChange()
      if (Boolean(stored.paused) !== paused) this.#write({ ...stored, paused: paused || undefined })
      return await this.#restoreStored()
    })
  }

  /** Ends the connection, but keeps its file, so that the next start connects again. */
  stop(): Promise<DesktopRuntimeState> {
    return this.#enqueue(async () => {
      await this.#stopActiveSession()
      return this.#configured
        ? this.#updateState({ enabled: true, ...this.#configured, status: 'stopped' })
        : this.#updateState({ enabled: false, status: 'disabled' })
    })
  }

  #enqueue<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = this.#operations.then(operation)
    this.#operations = result.catch(() => {})
    return result
  }

  #updateState(next: Omit<DesktopRuntimeState, 'deviceName'>): DesktopRuntimeState {
    const runtimeName = next.enabled ? (next.runtimeName ?? this.#configured?.runtimeName) : undefined
    const state = { ...next, runtimeName, deviceName: this.#deviceName }
    const isSame = (['enabled', 'runtimeId', 'runtimeName', 'status', 'error'] as const).every(
      (field) => state[field] === this.#state[field],
    )
    if (isSame) return this.runtimeState()
    this.#state = state
    for (const listener of this.#listeners) {
      try {
        listener.call(this.runtimeState())
      } catch (error) {
        this.#options.warn('desktop runtime state listener failed', error)
      }
    }
    return this.runtimeState()
  }

  async #stopActiveSession() {
    const active = this.#active
    this.#active = undefined
    if (!active) return
    try {
      await active.session.stop()
      await active.run
    } catch (error) {
      this.#options.warn('failed to stop desktop runtime session', sanitizeError(error, active.key))
    }
  }

  /** Makes the connection without opening it, so that a bad one does no harm to the one that runs. */
  #prepareSession({ runtimeId, serverUrl, teamId }: StoredRuntimeConfig, key: string): Prepared {
    const { workspaceBase, warn, createSession } = this.#options
    const token = {}
    const insecureLocalhost = isInsecureLocalhost(serverUrl)
    const config = { serverUrl, key, teamId, workspaceBase, insecureLocalhost }
    const callbacks: RuntimeSessionCallbacks = {
      onStatus: (status, error) => {
        if (this.#active?.token !== token) return
        this.#updateState({
          enabled: true,
          runtimeId,
          status,
          error: error && sanitizeError(error, key),
        })
      },
      warn: (message) => warn(sanitizeError(message, key)),
    }
    const session = createSession?.(config, callbacks) ?? new RuntimeSession(config, callbacks)
    return { session, key, token }
  }

  #activateSession(prepared: Prepared, runtimeId: string): DesktopRuntimeState {
    const { session, key, token } = prepared
    const run = Promise.resolve()
      .then(() => session.start())
      .catch((error: unknown) => {
        if (this.#active?.token !== token) return
        this.#updateState({ enabled: true, runtimeId, status: 'error', error: sanitizeError(error, key) })
      })
      .finally(() => {
        if (this.#active?.token === token) this.#active = undefined
      })
    this.#active = { ...prepared, run }
    return this.#updateState({ enabled: true, runtimeId, status: 'connecting' })
  }

  #read(): StoredRuntimeConfig | undefined {
    const raw = readJsonFile(this.#options.configPath)
    return raw === undefined ? undefined : parseStoredConfig(raw)
  }

  #readForChange(): StoredRuntimeConfig {
    let stored: StoredRuntimeConfig | undefined
    try {
      stored = this.#read()
    } catch (cause) {
      throw new Error("this computer's saved connection could not be read", { cause })
    }
    if (!stored) throw new Error('this computer is not set up')
    return stored
  }

  #write(config: StoredRuntimeConfig) {
    writeJsonFile(this.#options.configPath, config, 2)
  }

  async #restoreStored(): Promise<DesktopRuntimeState> {
    await this.#stopActiveSession()
    let stored: StoredRuntimeConfig | undefined
    try {
      stored = this.#read()
    } catch {
      this.#configured = undefined
      return this.#fail("This computer's saved connection could not be read")
    }
    if (!stored) return this.#forget()

    const { runtimeId, runtimeName = this.#deviceName, paused } = stored
    this.#configured = { runtimeId, runtimeName }
    let serverUrl: string
    try {
      serverUrl = normalizeDesktopServerUrl(this.#options.currentServerUrl())
    } catch {
      return this.#fail('The current server URL is invalid')
    }
    if (stored.serverUrl !== serverUrl) return this.#fail('This computer is connected to a different server')
    if (paused) return this.#updateState({ enabled: true, runtimeId, status: 'stopped' })
    const { encryption } = this.#options
    if (!encryption.isAvailable()) return this.#fail('Secure storage is unavailable on this computer')
    let key: string
    try {
      key = encryption.decrypt(decodeEncryptedKey(stored.encryptedKey))
      validateRuntimeKey(key)
    } catch {
      return this.#fail("This computer's saved connection could not be unlocked")
    }
    try {
      return this.#activateSession(this.#prepareSession(stored, key), runtimeId)
    } catch (error) {
      return this.#fail(sanitizeError(error, key))
    }
  }

  /** Shows the failure to the user, who can set this computer up anew. The file stays as it is. */
  #fail(error: string): DesktopRuntimeState {
    return this.#updateState({
      enabled: true,
      runtimeId: this.#configured?.runtimeId,
      status: 'error',
      error,
    })
  }

  #forget(): DesktopRuntimeState {
    this.#configured = undefined
    return this.#updateState({ enabled: false, status: 'disabled' })
  }

  async #connect(config: DesktopRuntimeConfig): Promise<DesktopRuntimeState> {
    const { encryption, currentServerUrl } = this.#options
    const runtimeId = normalizeRuntimeId(config.runtimeId)
    const runtimeName = normalizeRuntimeName(config.name)
    const key = config.key.trim()
    validateRuntimeKey(key)
    const teamId = config.teamId === undefined ? undefined : normalizeRuntimeTeamId(config.teamId)
    if (!encryption.isAvailable()) throw new Error('secure credential storage is unavailable')
    const serverUrl = normalizeDesktopServerUrl(currentServerUrl())
    const stored: StoredRuntimeConfig = {
      version: 1,
      runtimeId,
      runtimeName,
      serverUrl,
      teamId,
      encryptedKey: Buffer.from(encryption.encrypt(key)).toString('base64'),
    }
    const prepared = this.#prepareSession(stored, key)
    this.#write(stored)
    await this.#stopActiveSession()
    this.#configured = { runtimeId, runtimeName }
    return this.#activateSession(prepared, runtimeId)
  }

  async #remove(): Promise<DesktopRuntimeState> {
    await this.#stopActiveSession()
    rmSync(this.#options.configPath, { force: true })
    return this.#forget()
  }
}
