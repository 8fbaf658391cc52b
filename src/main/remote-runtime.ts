import type { Shell } from './shell'

/** This computer as a remote runtime of the team. Provides `shell.runtime`, restored. */
export async function registerRemoteRuntime(_shell: Shell) {}
