/*
 * Turns typed slash commands into actions: `/new` asks for a draft chat, optionally with an agent,
 * and quick actions are sent to the server. Both handlers answer with an outcome instead of
 * throwing on a failed request, and give back `none` for text that is not theirs. Each notes the
 * current user before its first await and checks it afterwards, so that a sign-out in between ends
 * the command quietly. Answers and failures of quick actions are also filed in the command event
 * registry, while refusals of `/new` are just returned.
 */
import { apiErrorCorrelation } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { DIRECT_BOT_AGENT_RUNTIMES, isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import type { ChatBots } from '../bots'
import type { CommandEventRegistry } from './command-events'
import type { ExternalAgentController } from '../external-agent-controller'
import { createInvocationId } from '../ids'
import type { ChatApi } from '../limited-reads'
import { failureMessage, commandActionErrorMessage, commandErrorMessage } from '../messages'
import type {
  ChatSelection,
  ChatViewTargetInput,
  CommandEvent,
  OutgoingAttachment,
  UserScopeGeneration,
} from '../types'
import type { ChatTargets } from '../views/chat-targets'
import { type ChatViews, UNBOUND_BOT_ID } from '../views/views'

export interface ChatCommandsDeps {
  selection: Readonly<Pick<ChatSelection, 'currentBotId'>>
  views: Pick<ChatViews, 'isFocusedTarget' | 'normalizeTarget'>
  targets: Pick<ChatTargets, 'targetFor'>
  bots: Pick<ChatBots, 'ensureBot'>
  agents: Pick<ExternalAgentController, 'requestDraftView'> & {
    drafts: Pick<ExternalAgentController['drafts'], 'defaultAgentOf'>
    runtimeRegistry: Pick<ExternalAgentController['runtimeRegistry'], 'refreshACPRuntimeFor'>
  }
  commandEvents: Pick<CommandEventRegistry, 'showCommandError' | 'rememberCommandEvent'>
  api: Pick<ChatApi, 'executeQuickAction'>
  userScopeGeneration: UserScopeGeneration
}

/** "none": not a command of this client, so the text goes on as a message. */
export type SlashCommandOutcome =
  | { kind: 'none' }
  | { kind: 'handled' }
  | { kind: 'error'; message: string; requestId?: string; traceId?: string }

export interface ChatCommands {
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

const HANDLED: SlashCommandOutcome = { kind: 'handled' }
const refused = (message: string, failure?: unknown): SlashCommandOutcome => ({
  kind: 'error',
  message,
  ...apiErrorCorrelation(failure),
})

const AGENT_COMMANDS = DIRECT_BOT_AGENT_RUNTIMES.map((runtime) => `/new ${runtime}`).join(', ')

export function createChatCommands(deps: ChatCommandsDeps): ChatCommands {
  const { views, agents, commandEvents, userScopeGeneration } = deps

  /** The bot of a chat. A chat without a bot gets the one that is chosen for it. */
  async function botFor(target: ChatViewTargetInput): Promise<string> {
    const { botId } = views.normalizeTarget(target)
    if (botId !== UNBOUND_BOT_ID) return botId
    // A failed choice counts as no bot; the empty string makes the caller refuse.
    return (await deps.bots.ensureBot().catch(() => null)) ?? ''
  }

  async function handleWebNewCommand(
    text: string,
    attachments: readonly OutgoingAttachment[] | undefined,
    target: ChatViewTargetInput,
  ): Promise<SlashCommandOutcome> {
    const command = parseWebNewCommand(text)
    if (!command) return { kind: 'none' }
    const { mode, agentId } = command
    // Taken before the first await, together with the focus, as both may have changed by the time
    // a bot is found.
    const isSameUser = userScopeGeneration.begin()
    const isActivated = views.isFocusedTarget(target)
    if (attachments?.length) return refused('Attachments are not supported with /new')
    if (!agentId && mode === 'discuss') {
      return refused('Discuss External Agent sessions require an agent, for example /new discuss codex')
    }
    if (agentId && !isDirectBotAgentRuntime(agentId)) {
      return refused(
        `Unknown agent "${agentId}" — use one of ${AGENT_COMMANDS}, or pick an agent from the composer`,
      )
    }

    if (!agentId) {
      agents.requestDraftView(target, null, isActivated)
      return HANDLED
    }
    const botId = await botFor(target)
    if (!botId) return refused(failureMessage('botNotReady'))
    // The user has moved on to another bot or account, so no draft is asked for; handled also
    // keeps the text from being sent as a message.
    if (!isSameUser() || deps.selection.currentBotId.value !== botId) return HANDLED
    // The bot's own record of the agent is only known when it is the default one.
    const usual = agents.drafts.defaultAgentOf(botId)
    // With `codex` as the default, `/new codex` takes over that whole record; for another agent
    // the runtime name serves as the agent id too.
    const agent = usual?.agentId === agentId ? usual : { runtime: agentId, agentId }
    const input = { ...agent, sessionMode: mode || 'chat' } as const
    // Normalized again with the bot found above on top, since an unbound target would otherwise
    // still carry the unbound id.
    agents.requestDraftView({ ...views.normalizeTarget(target), botId }, input, isActivated)
    return HANDLED
  }

  async function handleWebSlashCommand(
    text: string,
    hasRequestedSkills = false,
    composerScope = 'chat',
    target?: ChatViewTargetInput,
  ): Promise<SlashCommandOutcome> {
    // Text with requested skills goes on as a message even if it names a command here.
    if (!isWebSlashInput(text) || hasRequestedSkills) return { kind: 'none' }
    const { botId, sessionId } = views.normalizeTarget(target)
    if (botId === UNBOUND_BOT_ID) return refused(failureMessage('botNotSelected'))
    const actionId = quickActionIDForSlash(text)
    // An unknown slash word such as `/tides` is passed on, not refused.
    if (!actionId) return { kind: 'none' }

    const scope = { botId, sessionId: sessionId ?? undefined, composerScope: composerScope || 'chat' }
    const { kind, isExternalAgent } = deps.targets.targetFor(target)
    const isSameUser = userScopeGeneration.begin()
    let answer: CommandEvent
    try {
      // For `/permission plan mode` the mode id is `plan mode`, with its case kept; without an
      // argument it is left undefined.
      answer = await deps.api.executeQuickAction(botId, actionId, {
        invocationId: createInvocationId(),
        composerScope: scope.composerScope,
        sessionId: scope.sessionId,
        skillActivationAllowed: !(kind === 'session' && isExternalAgent),
        modeId: actionId === 'permission' ? text.trim().replace(/^\S+\s*/, '') || undefined : undefined,
      })
    } catch (failure) {
      // An answer that arrives for a previous user must leave no trace in the registry, whether it
      // failed or not.
      if (!isSameUser()) return HANDLED
      const message = resolveApiErrorMessage(failure, commandErrorMessage('generic'))
      commandEvents.showCommandError('generic', message, scope, failure)
      return refused(message, failure)
    }
    if (!isSameUser()) return HANDLED
    // Filed before the type is looked at, so a refusal from the server is stored with its own code
    // while the caller gets the text made for it.
    commandEvents.rememberCommandEvent(answer, scope)
    if (answer.type === 'command_error') return refused(commandActionErrorMessage(answer), answer)
    if (actionId === 'permission' && sessionId) {
      // Awaited, but a failed refresh does not turn the answered command into an error.
      await agents.runtimeRegistry.refreshACPRuntimeFor(botId, sessionId).catch(() => {})
    }
    return HANDLED
  }

  return { handleWebNewCommand, handleWebSlashCommand }
}

export const isWebSlashInput = (text: string) => text.trim().startsWith('/')

export function quickActionIDForSlash(text: string): 'help' | 'skill.list' | 'permission' | '' {
  // Lowercased as a whole for the comparison, which is why `/HELP` works; extra words rule out
  // `/help`, so `/help me` goes on as a message.
  const words = text.trim().toLowerCase().split(/\s+/)
  const [command, argument] = words
  if (command === '/help' && words.length === 1) return 'help'
  if (command === '/skill' && (!argument || argument === 'list')) return 'skill.list'
  return command === '/permission' ? 'permission' : ''
}

export function parseWebNewCommand(
  text: string,
): { mode: 'chat' | 'discuss' | ''; agentId: string } | undefined {
  const [command, ...rest] = text.trim().split(/\s+/)
  if (command !== '/new') return undefined
  // Drops options, then takes two words: `/new --fast DISCUSS Codex` gives mode `discuss` and
  // agent `codex`. Missing words become empty, further ones are ignored.
  const [first = '', second = ''] = rest
    .filter((word) => !word.startsWith('-'))
    .map((word) => word.toLowerCase())
  if (first === 'chat' || first === 'discuss') return { mode: first, agentId: second }
  return { mode: '', agentId: first }
}
