import type { Shell } from './shell'

/** The application's own updates. Provides `shell.updates`. */
export function registerDesktopUpdates(_shell: Shell, _feedUrl = '') {}
