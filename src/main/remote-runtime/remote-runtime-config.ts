import { asRecord, trimmedText } from '../../shared/records'
import type { DesktopRuntimeConfig } from '../../shared/bridge'
import { parseUrl } from '../addresses'
import { normalizeRuntimeServerUrl, normalizeRuntimeTeamId } from './runtime-session'

const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/

/** This computer's saved connection. */
export interface StoredRuntimeConfig {
  version: 1
  runtimeId: string
  runtimeName?: string
  serverUrl: string
  teamId?: string
  encryptedKey: string
  /** Present only while the user has paused the connection. */
  paused?: true
}

/** Checks the configuration that the page sends; null removes the connection. */
export function normalizeDesktopRuntimeConfig(value: unknown): DesktopRuntimeConfig | null {
  if (value === null) return null
  const { runtimeId, name, key, teamId } = asRecord(value)
  if (typeof runtimeId !== 'string' || typeof name !== 'string' || typeof key !== 'string') {
    throw new Error('runtime configuration must contain runtimeId, name, and key')
  }
  if (teamId !== undefined && typeof teamId !== 'string') {
    throw new Error('runtime configuration teamId must be a string')
  }
  if (!name.trim()) throw new Error('runtime configuration name is required')
  return { runtimeId, name: name.trim(), key, teamId }
}

export function normalizeDesktopServerUrl(value: string): string {
  const address = normalizeRuntimeServerUrl(value)
  const url = parseUrl(address)
  const isUsable = url && /^https?:$/.test(url.protocol) && !url.username && !url.password
  if (!isUsable) throw new Error('desktop runtime server URL must use http or https without credentials')
  return address
}

export function normalizeRuntimeId(value: unknown): string {
  const id = trimmedText(value).toLowerCase()
  if (!UUID.test(id)) throw new Error('runtimeId must be a UUID')
  return id
}

export function normalizeRuntimeName(value: string): string {
  const name = value.trim()
  if (!name) throw new Error('computer name is required')
  return name
}

/** Fails unless the text is exact base64, since Node skips characters that it can't decode. */
export function decodeEncryptedKey(value: string): Uint8Array {
  const bytes = Buffer.from(value, 'base64')
  if (bytes.length === 0 || bytes.toString('base64') !== value) {
    throw new Error('desktop runtime credential is invalid')
  }
  return bytes
}

export function parseStoredConfig(raw: unknown): StoredRuntimeConfig {
  const stored = (raw ?? {}) as Record<keyof StoredRuntimeConfig, unknown>
  const { version, runtimeName, serverUrl, teamId, encryptedKey } = stored
  if (version !== 1) throw new Error('unsupported desktop runtime config version')
  const runtimeId = normalizeRuntimeId(stored.runtimeId)
  if (typeof serverUrl !== 'string') throw new Error('desktop runtime server URL is missing')
  if (typeof encryptedKey !== 'string') throw new Error('desktop runtime credential is missing')
  if (teamId !== undefined && typeof teamId !== 'string') {
    throw new Error('desktop runtime team ID is invalid')
  }
  decodeEncryptedKey(encryptedKey)
  return {
    version,
    runtimeId,
    runtimeName: typeof runtimeName === 'string' ? normalizeRuntimeName(runtimeName) : undefined,
    serverUrl: normalizeDesktopServerUrl(serverUrl),
    teamId: teamId === undefined ? undefined : normalizeRuntimeTeamId(teamId),
    encryptedKey,
    paused: stored.paused === true ? true : undefined,
  }
}
