/**
 * Decides what the composer's one button does right now. What the user means is settled first; whether that is possible
 * can only block it, never turn it into something else. So a message that can't go out never becomes a stop.
 */
import type { RuntimeCommand } from '@tavro/sdk'

/** The state of a pane and its composer. */
export interface ComposerActionInput {
  text: string
  hasFiles: boolean
  hasSkills: boolean
  /** The id of the client's own command that the text names. */
  localCommand: string
  /** Plain text is to be sent as a goal. */
  goalDraft: boolean

  streaming: boolean
  /** The server has not confirmed the last message yet. */
  unacknowledged: boolean
  /** The files of a message are being read. */
  awaitingFirstSend: boolean
  stopping: boolean
  queuePending: boolean
  active: boolean
  hasBot: boolean
  hasSession: boolean
  readOnly: boolean
  loadingMessages: boolean
  configPending: 'agent' | 'mode' | 'model' | false
  hasNoModel: boolean
  modeUnavailable: boolean
  modeChangeDisabled: boolean
  agentUnavailable: boolean
  /** The kind "turn" is sent like a message; the others are carried out, and an "operation" changes the session. */
  runtimeCommands: readonly RuntimeCommand[]
  /** The chat has an external agent, which hasn't listed its commands yet. */
  runtimeCommandsUnresolved: boolean
  goalBlocked: boolean
}

export type QueueMode = 'steer' | 'follow-up'

type Intent =
  | { kind: 'waiting' | 'stop' | 'idle' }
  | { kind: 'local-command'; id: string; text: string }
  | { kind: 'runtime-command'; command: RuntimeCommand }
  | { kind: 'enqueue'; mode: QueueMode; text: string }
  | { kind: 'send'; text: string; goal: boolean }

/** A reason with a dot is an i18n key, shown to the user. */
export type ComposerBlockedReason =
  | 'inactive'
  | 'agent-unavailable'
  | 'common.loading'
  | 'chat.composer.modeChanging'
  | 'chat.composer.selectBot'
  | 'chat.composer.selectModel'
  | 'chat.goal.textOnly'
  | 'chat.queue.textOnly'
  | 'chat.readonlyHint'
  | 'chat.runtimeModeModelUnavailable'
  | 'chat.slash.attachmentsUnsupported'
  | 'errors.queue_request_invalid'
  | 'errors.runtime_control.goal_requires_default_mode'
  | 'errors.session_runtime.session_busy'
  | 'errors.slash.skill_syntax_invalid'

export type ComposerAction = Intent & { blockedReason?: ComposerBlockedReason }
export type ComposerActionKind = ComposerAction['kind']

export interface SessionQueueCommand {
  mode: QueueMode
  text: string
}

/** Recognises "/steer" and "/queue", unless the agent has a command of that very name. */
export function parseSessionQueueCommand(
  text: string,
  agentCommands: readonly RuntimeCommand[] = [],
): SessionQueueCommand | undefined {
  const [, word = '', rest = ''] = /^\/(steer|queue)(?:\s+([\s\S]*))?$/i.exec(text.trim()) ?? []
  if (!word || agentCommands.some(({ name }) => name === word)) return undefined
  return { mode: word.toLowerCase() === 'steer' ? 'steer' : 'follow-up', text: rest.trim() }
}

const namedCommand = (text: string, commands: readonly RuntimeCommand[]) => {
  const [, name] = /^\/(\S*)/.exec(text) ?? []
  return name === undefined ? undefined : commands.find((command) => command.name === name)
}

const GOAL_COMMAND = /^\s*\/goal(?:\s|$)/i
const NEW_COMMAND = /^\s*\/new(?:\s|$)/i

export function resolveComposerAction(input: ComposerActionInput): ComposerAction {
  const intent = resolveIntent(input)
  const blockedReason = resolveBlockedReason(input, intent)
  return blockedReason ? { ...intent, blockedReason } : intent
}

function resolveIntent(input: ComposerActionInput): Intent {
  const text = input.text.trim()
  if (input.awaitingFirstSend || input.stopping) return { kind: 'waiting' }
  if (!text && !input.hasFiles && !input.hasSkills) return { kind: input.streaming ? 'stop' : 'idle' }
  if (input.unacknowledged) return { kind: 'waiting' }
  if (input.localCommand) return { kind: 'local-command', id: input.localCommand, text }
  const command = namedCommand(text, input.runtimeCommands)
  if (command && command.kind !== 'turn') return { kind: 'runtime-command', command }
  const queued = parseSessionQueueCommand(text, input.runtimeCommands)
  if (queued) return { kind: 'enqueue', ...queued }
  if (input.streaming) return { kind: 'enqueue', mode: 'follow-up', text }
  return { kind: 'send', text, goal: isGoal(input) }
}

const isGoal = ({ goalDraft, text }: ComposerActionInput) => goalDraft && !text.trim().startsWith('/')

function resolveBlockedReason(input: ComposerActionInput, intent: Intent): ComposerBlockedReason | undefined {
  if (!input.active) return 'inactive'
  if (!input.hasBot) return 'chat.composer.selectBot'
  if (input.readOnly) return 'chat.readonlyHint'
  switch (intent.kind) {
    case 'waiting':
    case 'stop':
    case 'idle':
      return undefined
    case 'enqueue':
      return input.loadingMessages ? 'common.loading' : whyNotQueued(input, intent)
    default:
      if (input.loadingMessages) return 'common.loading'
      return whyNoGoal(input) ?? (intent.kind === 'send' ? whyNotSent(input) : whyNoCommand(input, intent))
  }
}

function whyNotQueued(
  input: ComposerActionInput,
  queued: SessionQueueCommand,
): ComposerBlockedReason | undefined {
  const text = input.text.trim()
  if (input.hasFiles || input.hasSkills) return 'chat.queue.textOnly'
  if (!input.hasSession || !queued.text) return 'errors.queue_request_invalid'
  const mayBeCommand =
    input.runtimeCommandsUnresolved &&
    text.startsWith('/') &&
    !parseSessionQueueCommand(text, input.runtimeCommands)
  if (namedCommand(text, input.runtimeCommands) || mayBeCommand || isGoal(input)) {
    return 'errors.session_runtime.session_busy'
  }
  return input.queuePending ? 'common.loading' : undefined
}

const setsGoal = (input: ComposerActionInput) => isGoal(input) || GOAL_COMMAND.test(input.text)

const whyNoGoal = (input: ComposerActionInput): ComposerBlockedReason | undefined =>
  input.goalBlocked && setsGoal(input) ? 'errors.runtime_control.goal_requires_default_mode' : undefined

function whyNoCommand(
  input: ComposerActionInput,
  intent: Extract<Intent, { kind: 'local-command' | 'runtime-command' }>,
): ComposerBlockedReason | undefined {
  if (input.hasFiles) return 'chat.slash.attachmentsUnsupported'
  if (input.hasSkills) return 'errors.slash.skill_syntax_invalid'
  const changesMode = intent.kind === 'local-command' && (intent.id === 'goal' || intent.id === 'plan')
  const changesSession = intent.kind === 'runtime-command' && intent.command.kind === 'operation'
  const isRefused = (changesMode && input.modeChangeDisabled) || (changesSession && input.streaming)
  if (!isRefused) return undefined
  return input.streaming ? 'errors.session_runtime.session_busy' : 'common.loading'
}

function whyNotSent(input: ComposerActionInput): ComposerBlockedReason | undefined {
  if (setsGoal(input) && (input.hasFiles || input.hasSkills)) return 'chat.goal.textOnly'
  // The previous text is still on its way to the queue.
  if (input.queuePending) return 'common.loading'
  if (input.configPending) {
    return input.configPending === 'mode' ? 'chat.composer.modeChanging' : 'common.loading'
  }
  if (input.hasNoModel) return 'chat.composer.selectModel'
  if (input.modeUnavailable) return 'chat.runtimeModeModelUnavailable'
  // "/new" stays possible, since a new chat can have another agent.
  if (input.agentUnavailable && !NEW_COMMAND.test(input.text)) return 'agent-unavailable'
  return undefined
}

export interface ComposerActionPresentation {
  visible: boolean
  disabled: boolean
  busy: boolean
  icon: 'send' | 'stop' | 'busy'
  labelKey: string
  /** The wait is too short for the button to fade. */
  preserveOpacity: boolean
}

export function composerActionPresentation(action: ComposerAction): ComposerActionPresentation {
  const { kind, blockedReason } = action
  // Otherwise nobody sees why Enter does nothing.
  const isBusy = kind === 'waiting' || blockedReason === 'common.loading'
  return {
    visible: kind !== 'idle',
    disabled: !!blockedReason || kind === 'waiting' || kind === 'idle',
    busy: isBusy,
    icon: isBusy ? 'busy' : kind === 'stop' ? 'stop' : 'send',
    labelKey: labelKeyOf(action),
    preserveOpacity: blockedReason === 'chat.composer.modeChanging',
  }
}

function labelKeyOf(action: ComposerAction): string {
  switch (action.kind) {
    case 'waiting':
      return 'common.loading'
    case 'stop':
      return 'chat.stopResponse'
    case 'enqueue':
      return action.mode === 'steer' ? 'chat.queue.enqueueSteer' : 'chat.queue.enqueueFollowUp'
    default:
      return 'chat.send'
  }
}

export type ComposerActionHandlers = {
  [Kind in Exclude<ComposerActionKind, 'waiting' | 'idle'>]?: (
    action: Extract<ComposerAction, { kind: Kind }>,
  ) => unknown
}

/** Carries out the action. The source "submit" is the keyboard, which never stops a reply. */
export async function dispatchComposerAction(
  action: ComposerAction,
  source: 'button' | 'submit',
  handlers: ComposerActionHandlers,
): Promise<void> {
  const { kind } = action
  if (composerActionPresentation(action).disabled || kind === 'waiting' || kind === 'idle') return
  if (kind === 'stop' && source !== 'button') return
  const handler = handlers[kind] as ((action: ComposerAction) => unknown) | undefined
  await handler?.(action)
}
