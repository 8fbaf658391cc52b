/** The state of one bot's creation, and the ways in which its steps record how they went. */
import type { BotAgent, BotRecord, UserAccessGrantInput } from '@tavro/sdk'
import { shallowReactive } from 'vue'
import {
  appendBotCreateTerminalLine,
  type BotCreateTerminalLine,
  finalizeBotCreateTerminalLines,
  pushBotCreateTerminalLine,
} from '@/composables/api/botCreateTerminal'
import type { BotCreateProgress } from '@/composables/api/useBotCreateStream'
import { renderI18nMessage } from '@/i18n/catalogs'
import { teamHeader } from '@/lib/api-client'
import { apiErrorCorrelation, type CorrelationIds, parseTavroError } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import {
  type BotCreateDisplay,
  type BotCreateStartOptions,
  type CreationRequest,
  writeCreatedBotSession,
  writeCreationRequest,
} from '@/lib/created-bot-session'
import { botAgentRuntimeForProvider } from '@/utils/bot-agent-runtimes'

export type BotCreateStatus = 'idle' | 'creating' | 'ready' | 'error' | 'workspace-error' | 'setup-error'

export interface CreationFailure {
  text: string
  code?: string
  details?: CorrelationIds
  /** Writing the settings failed. */
  inSettings?: boolean
  /** The bot could not be read; its workspace may be fine. */
  inReading?: boolean
  /** The server did not refuse the request, so the bot may exist. */
  isOutcomeOpen?: boolean
}

export interface Creation {
  readonly teamId: string
  /** What is still to be applied to the bot. The request keeps all of it, for the form. */
  options: BotCreateStartOptions
  /** Missing when the creation was restored from its bot. */
  readonly request?: CreationRequest
  /** Aborts when the creation is forgotten; what is still under way then changes nothing. */
  readonly life: AbortController
  status: BotCreateStatus
  display?: BotCreateDisplay
  progress?: BotCreateProgress
  lines: readonly BotCreateTerminalLine[]
  bot?: BotRecord
  createdAgent?: BotAgent
  pendingGrants: UserAccessGrantInput[]
  modelConfigured: boolean
  failure?: CreationFailure
}

export const newCreation = (fields: Partial<Creation> = {}): Creation =>
  shallowReactive<Creation>({
    teamId: '',
    options: {},
    life: new AbortController(),
    status: 'idle',
    lines: [],
    pendingGrants: fields.options?.grants ?? [],
    modelConfigured: false,
    ...fields,
  })

/** Call options of a creation. It stays with the team in which it began, whichever is current by then. */
export const callOptions = ({ teamId, life }: Creation) => ({
  headers: teamHeader(teamId),
  signal: life.signal,
  throwOnError: true as const,
})

export function directRuntimeOf({ options }: Creation) {
  const runtime = botAgentRuntimeForProvider(options.agent?.provider)
  return runtime === 'acp' ? undefined : runtime
}

export function describeFailure(error: unknown): CreationFailure {
  const fallback = renderI18nMessage('errors.internal')
  return {
    text: resolveApiErrorMessage(error, fallback) || fallback,
    code: parseTavroError(error)?.code,
    details: apiErrorCorrelation(error),
  }
}

export function addLine(creation: Creation, line: Omit<BotCreateTerminalLine, 'id'>) {
  creation.lines = pushBotCreateTerminalLine(creation.lines, line)
}

export function finishLine(creation: Creation) {
  creation.lines = finalizeBotCreateTerminalLines(creation.lines)
}

export function beginStep(creation: Creation) {
  creation.status = 'creating'
  creation.failure = undefined
  saveSession(creation)
}

export function fail(creation: Creation, status: BotCreateStatus, failure: CreationFailure) {
  creation.failure = failure
  creation.progress = { phase: 'error', error: failure.text }
  if (creation.lines.at(-1)?.kind !== 'error') {
    creation.lines = appendBotCreateTerminalLine(creation.lines, { type: 'error', message: failure.text })
  }
  creation.status = status
  saveSession(creation)
}

export function saveSession(creation: Creation) {
  const { bot, display, options, request, teamId, status, failure } = creation
  if (creation.life.signal.aborted) return
  const isUnanswered = !bot && (status === 'creating' || failure?.isOutcomeOpen)
  writeCreationRequest(isUnanswered && request ? request : null, options.onboarding)
  if (!bot) {
    writeCreatedBotSession(null, options.onboarding)
    return
  }
  const runtime = directRuntimeOf(creation)
  writeCreatedBotSession(
    {
      botId: bot.id,
      botName: bot.name ?? '',
      displayName: display?.display_name ?? '',
      avatarUrl: display?.avatar_url,
      settings: options.settings,
      setupError: failure?.text ?? null,
      teamId,
      grants: creation.pendingGrants,
      finished: status === 'ready' && !failure,
      ...(runtime && {
        runtime,
        agentId: creation.createdAgent?.id ?? '',
        authorizationId: options.agent?.authorizationId || undefined,
      }),
    },
    options.onboarding,
  )
}
