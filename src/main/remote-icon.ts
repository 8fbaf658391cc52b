import type { Shell } from './shell'

/** Logos from other sites, fetched for the page. */
export function registerRemoteIcons(_shell: Shell) {}
