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
