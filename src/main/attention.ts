import type { Shell } from './shell'

/** Notifications for sessions that need the user, and the badge. */
export function registerAttention(_shell: Shell) {}
