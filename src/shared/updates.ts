export type DesktopUpdateStatus =
  'idle' | 'checking' | 'up-to-date' | 'downloading' | 'downloaded' | 'installing' | 'error' | 'unavailable'

/** Where the automatic update of the application stands. */
export interface DesktopUpdateState {
  status: DesktopUpdateStatus
  /** The user's choice: check by itself, retry, install on quit. */
  autoUpdate: boolean
  currentVersion: string
  latestVersion: string | null
  /** Percent of the download, a whole number from 0 to 100. */
  progress: number | null
  error: string | null
  releaseNotes: string | null
}

export type DesktopUpdateEvent =
  | { type: 'preference'; autoUpdate: boolean }
  | { type: 'installing' }
  | { type: 'checking' }
  | { type: 'not-available'; latestVersion?: string | null }
  | { type: 'available'; latestVersion: string; releaseNotes?: string | null }
  | { type: 'download-progress'; percent: number }
  | { type: 'downloaded'; latestVersion?: string | null; releaseNotes?: string | null }
  | { type: 'error'; error: unknown }
  | { type: 'unavailable'; error: string }

export function createInitialDesktopUpdateState(currentVersion: string, enabled = true): DesktopUpdateState {
  return {
    status: enabled ? 'idle' : 'unavailable',
    autoUpdate: true,
    currentVersion,
    latestVersion: null,
    progress: null,
    error: enabled ? null : 'No update feed URL is configured.',
    releaseNotes: null,
  }
}

/** The only way in which the state changes. Answers the same record when nothing does. */
export function reduceDesktopUpdateState(
  state: DesktopUpdateState,
  event: DesktopUpdateEvent,
): DesktopUpdateState {
  const isReady = state.status === 'downloaded'
  // Once the installer is at work, only its failure can bring the application back.
  if (state.status === 'installing' && event.type !== 'error' && event.type !== 'preference') return state
  switch (event.type) {
    case 'preference':
      return { ...state, autoUpdate: event.autoUpdate }
    case 'installing':
      return { ...state, status: 'installing', error: null }
    case 'checking':
      return isReady ? state : { ...state, status: 'checking', progress: null, error: null }
    case 'not-available':
      if (isReady) return state
      return {
        ...state,
        status: 'up-to-date',
        latestVersion: event.latestVersion ?? state.currentVersion,
        progress: null,
        error: null,
        releaseNotes: null,
      }
    case 'available':
      if (isReady && state.latestVersion === event.latestVersion) return state
      return {
        ...state,
        status: 'downloading',
        latestVersion: event.latestVersion,
        progress: null,
        error: null,
        releaseNotes: event.releaseNotes ?? null,
      }
    case 'download-progress':
      return { ...state, status: 'downloading', progress: clampProgress(event.percent), error: null }
    case 'downloaded':
      return {
        ...state,
        status: 'downloaded',
        latestVersion: event.latestVersion ?? state.latestVersion,
        progress: 100,
        error: null,
        releaseNotes: event.releaseNotes ?? state.releaseNotes,
      }
    case 'error':
      return { ...state, status: 'error', progress: null, error: normalizeErrorMessage(event.error) }
    case 'unavailable':
      return {
        ...state,
        status: 'unavailable',
        latestVersion: null,
        progress: null,
        error: event.error,
        releaseNotes: null,
      }
  }
}

export function clampProgress(value: number): number {
  return Number.isFinite(value) ? Math.min(100, Math.max(0, Math.round(value))) : 0
}

export function normalizeErrorMessage(error: unknown): string {
  if (error instanceof Error && error.message) return error.message
  return (typeof error === 'string' && error.trim()) || 'Update failed'
}
