import type { Shell } from './shell'

/** Sign-in through a provider in the system browser. Provides `shell.signIn`. */
export function registerSignIn(_shell: Shell) {}
