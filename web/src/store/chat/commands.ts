/*
 * Sets the contract between a chat's text input and the slash commands typed into it. Both
 * handlers promise a `SlashCommandOutcome`, whose `kind` tells the caller whether the text still
 * has to go out as a message. The collaborators they work with are passed in as single functions,
 * while `isWebSlashInput` needs nothing but the text.
 */
import type { CommandEventRegistry } from './command-events'
import type { ExternalAgentController } from './external-agent-controller'
import { notBuiltYet } from './not-built-yet'
import type {
  ChatSelection,
  ChatTarget,
  ChatViewTarget,
  ChatViewTargetInput,
  CommandEvent,
  OutgoingAttachment,
  UserScopeGeneration,
} from './types'

export interface QuickActionOptions {
  invocationId?: string
  composerScope?: string
  sessionId?: string
  skillActivationAllowed?: boolean
  modeId?: string
}

/**
 * Signatures are taken from the interfaces that own them, so a change there shows up here as a
 * type error instead of drifting apart.
 */
export interface ChatCommandsDeps
  extends
    Readonly<Pick<ChatSelection, 'currentBotId'>>,
    Pick<CommandEventRegistry, 'showCommandError' | 'rememberCommandEvent'>,
    Pick<ExternalAgentController, 'beginDraftViewCommand' | 'requestDraftView'> {
  userScopeGeneration: UserScopeGeneration
  isFocusedTarget: (target?: ChatViewTargetInput) => boolean
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  chatTargetFor: (target?: ChatViewTargetInput) => ChatTarget
  ensureBot: () => Promise<string | null>
  settingsForAgent: ExternalAgentController['defaults']['settingsForAgent']
  refreshACPRuntimeFor: ExternalAgentController['runtimeRegistry']['refreshACPRuntimeFor']
  executeQuickAction: (botId: string, actionId: string, options?: QuickActionOptions) => Promise<CommandEvent>
}

/** "none": not a command of this client, so the text goes on as a message. */
export type SlashCommandOutcome =
  | { kind: 'none' }
  | { kind: 'handled' }
  | { kind: 'error'; message: string; requestId?: string; traceId?: string }

export interface ChatCommands {
  /**
   * `attachments` may be undefined but must be passed, and so must `target`; the compiler rejects
   * a call that forgets either.
   */
  handleWebNewCommand: (
    text: string,
    attachments: readonly OutgoingAttachment[] | undefined,
    target: ChatViewTargetInput,
  ) => Promise<SlashCommandOutcome>
  handleWebSlashCommand: (
    text: string,
    hasRequestedSkills?: boolean,
    composerScope?: string,
    target?: ChatViewTargetInput,
  ) => Promise<SlashCommandOutcome>
}

export function createChatCommands(deps: ChatCommandsDeps): ChatCommands {
  return notBuiltYet('createChatCommands', deps)
}

/**
 * Leading blanks don't count, so `"  /help"` passes and `"see /help"` doesn't. A lone `/` or an
 * unknown name passes too: this says nothing about whether such a command exists.
 */
export const isWebSlashInput = (text: string) => text.trim().startsWith('/')

export function quickActionIDForSlash(text: string): 'help' | 'skill.list' | 'permission' | '' {
  return notBuiltYet('quickActionIDForSlash', text)
}

export function parseWebNewCommand(
  text: string,
): { mode: 'chat' | 'discuss' | ''; agentId: string } | undefined {
  return notBuiltYet('parseWebNewCommand', text)
}
