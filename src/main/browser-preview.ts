import type { Shell } from './shell'

/** Native views of the server's browser sessions, on desktops that have child views. */
export function registerBrowserPreviews(_shell: Shell) {}
