/** Where a bot's workspace runs, and in which state it is. */
import { trimmedText } from './records'

export type BotWorkspaceBackend = 'container' | 'remote'

/**
 * Only "remote" in any letter case, with or without outer spaces, selects the remote backend;
 * other text falls back to the container.
 */
export const resolveBotWorkspaceBackend = (backend: string | null | undefined): BotWorkspaceBackend =>
  trimmedText(backend).toLowerCase() === 'remote' ? 'remote' : 'container'

/**
 * The key type is derived from this list, so a status added here also needs an entry in the label
 * record before the code compiles.
 */
const runtimeStatusKeys = ['running', 'paused', 'created', 'stopped', 'exited'] as const
export type RuntimeStatusKey = (typeof runtimeStatusKeys)[number] | 'unknown'

const runtimeStatusLabelKeys: Record<RuntimeStatusKey, string> = {
  running: 'bots.container.statusRunning',
  paused: 'bots.container.statusPaused',
  created: 'bots.container.statusCreated',
  stopped: 'bots.container.statusStopped',
  exited: 'bots.container.statusExited',
  unknown: 'bots.container.statusUnknown',
}

export function resolveRuntimeStatusKey(status: string | null | undefined): RuntimeStatusKey {
  const given = trimmedText(status).toLowerCase()
  // Searching the list instead of casting the text keeps an unlisted status, such as "restarting",
  // from reaching the label record, where it would find no label.
  return runtimeStatusKeys.find((key) => key === given) ?? 'unknown'
}

export const runtimeStatusLabelKey = (key: RuntimeStatusKey) => runtimeStatusLabelKeys[key]
