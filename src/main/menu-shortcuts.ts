import type { Shell } from './shell'

/** Which keys belong to the native menu, and which to the page. Provides `shell.menuShortcuts`. */
export function registerMenuShortcuts(_shell: Shell) {}
