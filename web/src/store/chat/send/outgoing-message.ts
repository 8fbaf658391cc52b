/** What a composer hands over, and the reasons not to send it. */
import { normalizeRequestedSkills } from '../../chat-list.normalize'
import { isWebSlashInput, quickActionIDForSlash, type SlashCommandOutcome } from './commands'
import type { ChatSendDeps } from './send-types'
import { restorableInput } from './stop-outcome'
import type {
  AgentChoice,
  ChatViewTarget,
  CommandScope,
  OutgoingAttachment,
  RequestedSkill,
  SendMessageOptions,
  SendMessageResult,
} from '../types'
import { UNBOUND_BOT_ID } from '../views/views'

/**
 * readMessage builds this once per message, so the command path and the refusal checks work on one
 * target, one scope and one list of skills.
 */
export interface OutgoingMessage {
  /** The text as the user left it in the composer. */
  text: string
  /**
   * The text trimmed at both ends. Emptiness and slash commands are judged by this one, while "
   * refuse " goes back to its composer with its blanks.
   */
  prompt: string
  attachments?: OutgoingAttachment[]
  requestedSkills: RequestedSkill[]
  target: ChatViewTarget
  composerScope: string
  isExternalAgent: boolean
  /** Who is to answer in a new chat; null for the bot itself. */
  agent?: AgentChoice
  /** The server turns the message into an activation of skills, so it can't be shown before. */
  activatesSkills: boolean
  options: SendMessageOptions
}

export function readMessage(
  deps: ChatSendDeps,
  text: string,
  attachments: OutgoingAttachment[] | undefined,
  options: SendMessageOptions,
): OutgoingMessage {
  const prompt = text.trim()
  const requestedSkills = normalizeRequestedSkills(options.requestedSkills)
  const target = deps.views.normalizeTarget(options.target)
  const { agents } = deps
  const isExternalAgent = deps.targets.targetFor(target).isExternalAgent
  // A slash text counts as an activation of skills if it names no quick action and goes to the bot
  // itself. For an external agent the same text is an ordinary message.
  const isSkillCommand = isWebSlashInput(prompt) && !quickActionIDForSlash(prompt) && !isExternalAgent
  // With no composerScope, or an empty one, an explicit target gives "bot:view" and a missing
  // target gives "chat". The agent is undefined in an existing chat and null in a new one with no
  // agent pending.
  return {
    text,
    prompt,
    attachments,
    requestedSkills,
    target,
    composerScope: options.composerScope || (options.target ? `${target.botId}:${target.viewId}` : 'chat'),
    isExternalAgent,
    agent: target.sessionId ? undefined : (agents.drafts.pendingExternalAgentStateFor(target)?.input ?? null),
    activatesSkills: requestedSkills.length > 0 || isSkillCommand,
    options,
  }
}

/**
 * Carries no error and no text to restore, so the caller gets nothing to show.
 */
const SILENTLY: SendMessageResult = { ok: false, stage: 'startup' }

/**
 * A null session id becomes undefined here, so the commands of a new chat are filed under bot and
 * composer.
 */
const commandScopeOf = ({ target, composerScope }: OutgoingMessage): CommandScope => ({
  botId: target.botId,
  sessionId: target.sessionId ?? undefined,
  composerScope,
})

const refusal = (message: OutgoingMessage, error: string): SendMessageResult => ({
  ...SILENTLY,
  error,
  ...restorableInput(message),
})

/**
 * One catalog text goes to two places: the command event of this scope and the error of the
 * result.
 */
function commandRefusal(deps: ChatSendDeps, message: OutgoingMessage, code: string): SendMessageResult {
  const text = deps.commandErrorMessage(code)
  deps.commandEvents.showCommandError(code, text, commandScopeOf(message))
  return refusal(message, text)
}

/**
 * Blanks alone are empty, but a lone attachment or a lone skill is enough to send.
 */
export const isEmptyMessage = ({ prompt, attachments = [], requestedSkills }: OutgoingMessage) =>
  !prompt && attachments.length === 0 && requestedSkills.length === 0

/** Runs a command of the client. Resolves to undefined for a text that is to be sent as a message. */
export async function runSlashCommand(
  deps: ChatSendDeps,
  message: OutgoingMessage,
): Promise<SendMessageResult | undefined> {
  const { prompt, attachments = [], requestedSkills, target, composerScope, isExternalAgent } = message
  // Comes before the check of attachments, so a command with both is refused for its skills.
  if (requestedSkills.length > 0) return commandRefusal(deps, message, 'slash.skill_syntax_invalid')
  // Files may go along just with a slash text for an external agent that is no quick action.
  if (attachments.length > 0 && (!isExternalAgent || quickActionIDForSlash(prompt))) {
    return commandRefusal(deps, message, 'slash.attachments_unsupported')
  }
  const { handleWebNewCommand, handleWebSlashCommand } = deps.commands
  // The second handler runs only if the first answers "none", because ?? evaluates its right side
  // on undefined. A handled or failed new-chat command ends here.
  return (
    resultOfCommand(message, await handleWebNewCommand(prompt, attachments, target)) ??
    resultOfCommand(message, await handleWebSlashCommand(prompt, false, composerScope, target))
  )
}

function resultOfCommand(message: OutgoingMessage, outcome: SlashCommandOutcome) {
  if (outcome.kind === 'none') return undefined
  if (outcome.kind === 'handled') return { ok: true }
  const { message: error, requestId, traceId } = outcome
  return { ...refusal(message, error), requestId, traceId }
}

/** Why the message can't be sent now; undefined when it can. */
export function refuseMessage(deps: ChatSendDeps, message: OutgoingMessage): SendMessageResult | undefined {
  const { views } = deps
  const { target, composerScope, activatesSkills } = message
  // Has to precede the clearing below: a read-only chat keeps the command error it shows, while a
  // busy one loses it.
  if (target.sessionId && deps.targets.readOnlyFor(target)) return SILENTLY
  deps.commandEvents.clearCommandEvent(commandScopeOf(message))
  const isBusy =
    target.botId === UNBOUND_BOT_ID ||
    views.isChatViewStreaming(target, composerScope) ||
    views.isCreatingDraft(target) ||
    views.transcriptForTarget(target).loadingMessages.value
  if (isBusy) return SILENTLY
  // Concerns new chats alone. The pending agent is what the chat would be made with, and it can't
  // take skills as its first message.
  if (!target.sessionId && activatesSkills && deps.agents.drafts.pendingExternalAgentStateFor(target)) {
    return { ...commandRefusal(deps, message, 'slash.skill_activation_unsupported'), composerScope }
  }
  return undefined
}
