/** What a reload needs of a bot's creation: the request until the server names the bot, then the bot's record. */
import type { BotAgentMetadata, BotCreateRequest, BotSettingsChange, UserAccessGrantInput } from '@tavro/sdk'
import { type DirectAgentRuntime, isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { expandBotPermissions } from '@/utils/bot-permissions'
import { asRecord, asText, isRecord, trimmedText } from '@/utils/records'
import { readSessionJson, safeSessionRemove, safeSessionSet } from '@/utils/safe-storage'
import { getCurrentTeamId } from './api-client'

export const CREATION_STORAGE_KEYS = {
  form: { record: 'tavro:new-bot:authorization', request: 'tavro:new-bot:request' },
  onboarding: { record: 'tavro:onboarding:creation', request: 'tavro:onboarding:creation-request' },
} as const

export type BotCreateSettings = Pick<
  BotSettingsChange,
  'chat_runtime' | 'chat_acp_agent_id' | 'chat_model_id' | 'memory_enabled' | 'reasoning_effort'
>

export interface BotCreateDisplay {
  display_name: string
  name?: string
  avatar_url?: string
}

export interface BotCreateStartOptions {
  display?: BotCreateDisplay
  grants?: UserAccessGrantInput[]
  settings?: BotCreateSettings
  agent?: { name: string; provider: string; metadata?: BotAgentMetadata; authorizationId?: string }
  onboarding?: boolean
}

export interface CreationRequest {
  payload: BotCreateRequest
  options: BotCreateStartOptions
  /** The idempotency key: with it the request can be sent again without making a second bot. */
  key: string
  teamId: string
}

export interface CreatedBotSession {
  botId: string
  botName: string
  displayName: string
  avatarUrl?: string
  settings?: BotCreateSettings
  setupError: string | null
  runtime?: DirectAgentRuntime
  agentId?: string
  authorizationId?: string
  teamId?: string
  /** The grants that the server has not accepted yet. */
  grants?: UserAccessGrantInput[]
  /** The setup went through. Repeating it would undo what has been changed since. */
  finished?: boolean
}

const keysOf = (onboarding = false) => CREATION_STORAGE_KEYS[onboarding ? 'onboarding' : 'form']
const optionalText = (value: unknown) => (trimmedText(value) ? asText(value) : undefined)

function write(key: string, value: object | null) {
  if (value) safeSessionSet(key, JSON.stringify(value))
  else safeSessionRemove(key)
}

const readSettings = ({
  chat_model_id,
  reasoning_effort,
  memory_enabled,
}: Record<string, unknown>): BotCreateSettings => ({
  chat_model_id: optionalText(chat_model_id),
  reasoning_effort: optionalText(reasoning_effort),
  memory_enabled: typeof memory_enabled === 'boolean' ? memory_enabled : undefined,
})

const readGrant = ({
  subject_type,
  user_id,
  permissions,
}: Record<string, unknown>): UserAccessGrantInput => ({
  subject_type: subject_type === 'everyone' ? 'everyone' : 'user',
  user_id: optionalText(user_id),
  permissions: expandBotPermissions(Array.isArray(permissions) ? permissions : []),
})

export function readCreatedBotSession(onboarding = false): CreatedBotSession | null {
  const stored = asRecord(readSessionJson(keysOf(onboarding).record))
  const { runtime, agentId } = stored
  const botId = trimmedText(stored.botId)
  if (!botId) return null
  if (runtime !== undefined && !isDirectBotAgentRuntime(runtime)) return null
  if (agentId !== undefined && typeof agentId !== 'string') return null
  return {
    botId,
    botName: asText(stored.botName),
    displayName: asText(stored.displayName),
    avatarUrl: optionalText(stored.avatarUrl),
    settings: isRecord(stored.settings) ? readSettings(stored.settings) : undefined,
    setupError: typeof stored.setupError === 'string' ? stored.setupError : null,
    runtime,
    agentId,
    authorizationId: optionalText(stored.authorizationId),
    teamId: optionalText(stored.teamId),
    grants: Array.isArray(stored.grants) ? stored.grants.map(asRecord).map(readGrant) : [],
    finished: stored.finished === true,
  }
}

export const writeCreatedBotSession = (value: CreatedBotSession | null, onboarding = false) =>
  write(keysOf(onboarding).record, value)

const isCreationRequest = (value: unknown): value is CreationRequest =>
  isRecord(value) &&
  isRecord(value.payload) &&
  isRecord(value.options) &&
  !!trimmedText(value.key) &&
  typeof value.teamId === 'string'

export function readCreationRequest(onboarding = false): CreationRequest | null {
  const stored = readSessionJson(keysOf(onboarding).request)
  return isCreationRequest(stored) ? stored : null
}

export const writeCreationRequest = (value: CreationRequest | null, onboarding = false) =>
  write(keysOf(onboarding).request, value)

/** Whether this window has begun a creation in the current team's onboarding and not left it yet. */
export function hasStoredCreation(): boolean {
  const stored = readCreatedBotSession(true) ?? readCreationRequest(true)
  return !!stored && (!stored.teamId || stored.teamId === getCurrentTeamId())
}

/** Whether a reload or an expired sign-in has cut off a creation of the form while it was still at work. */
export function hasInterruptedCreation(): boolean {
  const record = readCreatedBotSession()
  return record ? !record.finished && !record.setupError : !!readCreationRequest()
}
