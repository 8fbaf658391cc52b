import { readJsonFile, writeJsonFile } from '../json-file'
import type { UpdateDescription } from '../platform'

export interface UpdateSettings {
  autoUpdate: boolean
  /** A downloaded version that isn't installed yet, as the client described it. */
  pending: UpdateDescription | null
  /** The version whose install was last started. */
  attemptedVersion: string | null
}

const DEFAULTS: UpdateSettings = { autoUpdate: true, pending: null, attemptedVersion: null }

function parseSettings(value: unknown): UpdateSettings {
  const { autoUpdate, pending, attemptedVersion } = (value ?? {}) as Record<keyof UpdateSettings, unknown>
  if (typeof autoUpdate !== 'boolean') throw new Error('Invalid update settings')
  const version = (pending as UpdateDescription | null | undefined)?.version
  return {
    autoUpdate,
    pending: typeof version === 'string' && version ? (pending as UpdateDescription) : null,
    attemptedVersion: typeof attemptedVersion === 'string' ? attemptedVersion : null,
  }
}

/** The settings of updates. A damaged file counts as none, and `onInvalid` hears of it. */
export function loadUpdateSettings(path: string, onInvalid: (error: unknown) => void) {
  let saved = DEFAULTS
  try {
    const content = readJsonFile(path)
    if (content !== undefined) saved = parseSettings(content)
  } catch (error) {
    onInvalid(error)
  }
  return {
    current: () => saved,
    /** Fails, and changes nothing, when the file can't be written. */
    change(changes: Partial<UpdateSettings>) {
      const next = { ...saved, ...changes }
      writeJsonFile(path, next)
      saved = next
    },
  }
}
