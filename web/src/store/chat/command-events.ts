import type { ShallowRef } from 'vue'
import { notBuiltYet } from './not-built-yet'
import type { ChatSelection, CommandEvent, CommandScope } from './types'

export type CommandEventRegistryDeps = Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>>

/** The latest command outcome of every place in which a command can be typed. */
export interface CommandEventRegistry {
  readonly commandEvents: Readonly<ShallowRef<ReadonlyMap<string, CommandEvent>>>
  currentCommandScope: (composerScope?: string) => CommandScope
  commandEventKey: (scope: CommandScope) => string
  commandEventForScope: (scope?: CommandScope) => CommandEvent | undefined
  rememberCommandEvent: (event: CommandEvent | null | undefined, scope?: CommandScope) => void
  /** Shows a provisional event; the answer replaces it, unless another took its place meanwhile. */
  beginCommandEvent: (event: CommandEvent, scope: CommandScope) => (result?: CommandEvent | null) => void
  showCommandError: (code: string, message: string, scope?: CommandScope, cause?: unknown) => void
  clearCommandEvent: (scope?: CommandScope) => void
  rescopeSessionCommandEventToComposer: (botId: string, sessionId: string) => string
  resetCommandEvents: () => void
}

export function createCommandEventRegistry(deps: CommandEventRegistryDeps): CommandEventRegistry {
  return notBuiltYet('createCommandEventRegistry', deps)
}
