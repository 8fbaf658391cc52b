/** What the first-run wizard carries across its steps and across reloads of the window. */
import { ref } from 'vue'
import { type DirectAgentRuntime, isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import {
  readSessionJson,
  safeLocalGet,
  safeLocalRemove,
  safeSessionRemove,
  safeSessionSet,
} from '@/utils/safe-storage'
import { asText, isRecord, trimmedText } from '@/utils/records'
import { useTabScopedStorage } from '@/utils/tab-scoped-storage'
import { AGENT_AUTHORIZATION_KEYS } from './agent-authorization-draft'
import { CREATION_STORAGE_KEYS } from './created-bot-session'

export const ONBOARDING_KEYS = {
  botDraft: 'tavro:onboarding:bot-draft',
  botResult: 'tavro:onboarding:bot-result',
  providerId: 'tavro:onboarding:provider-id',
  entryAnimation: 'tavro:onboarding:entry-animation',
  introSeen: 'tavro:onboarding:intro-seen',
  forceOnboarding: 'tavro:dev:force-onboarding',
  createdBotId: 'tavro:onboarding:created-bot-id',
  providerAddedCount: 'tavro:onboarding:provider-added-count',
  acpSelection: 'tavro:onboarding:acp-selection',
} as const

const LEGACY_SESSION_KEYS = [
  'tavro:onboarding:runtime-state',
  ONBOARDING_KEYS.acpSelection,
  ONBOARDING_KEYS.createdBotId,
  ONBOARDING_KEYS.providerAddedCount,
]
/** The half-finished bot of the wizard. */
const BOT_SESSION_KEYS = [
  ONBOARDING_KEYS.providerId,
  ONBOARDING_KEYS.botResult,
  ONBOARDING_KEYS.botDraft,
  ...Object.values(CREATION_STORAGE_KEYS.onboarding),
  AGENT_AUTHORIZATION_KEYS.onboarding,
]

/** The selection value of the built-in agent. */
export const TAVRO_AGENT_VALUE = 'tavro'

export type OnboardingAgent = {
  agentId: string
  botAgentId: string
  authorizationId?: string
  signInFirst?: true
}
export type OnboardingBotResult = { botId: string; modelConfigured: boolean; agent?: OnboardingAgent }
export type OnboardingBotDraft = {
  display_name: string
  avatar_url: string
  chat_model_id: string
  agentType: DirectAgentRuntime | typeof TAVRO_AGENT_VALUE
}

/** The wizard's own state, one per page. */
export const onboardingStep = ref(0)
/** The team whose wizard has reached that step, and whose bot is stored. */
export const onboardingTeamId = useTabScopedStorage('tavro:onboarding:team-id', '')
export const onboardingCompleting = ref(false)
export const onboardingIntroTextVisible = ref(false)

/** Undefined until this page has written, cleared or reset the result. */
let botResult: OnboardingBotResult | null | undefined

for (const key of LEGACY_SESSION_KEYS) safeSessionRemove(key)

export function normalizeBotResult(value: unknown): OnboardingBotResult | null {
  if (!isRecord(value)) return null
  const botId = trimmedText(value.botId)
  if (!botId) return null
  const agent = normalizeAgent(value.agent ?? value.acp)
  return { botId, modelConfigured: value.modelConfigured === true, ...(agent && { agent }) }
}

function normalizeAgent(source: unknown): OnboardingAgent | undefined {
  if (!isRecord(source)) return undefined
  const agentId = trimmedText(source.agentId).toLowerCase()
  const botAgentId = trimmedText(source.botAgentId)
  if (!agentId || !(botAgentId || isDirectBotAgentRuntime(agentId))) return undefined
  const authorizationId = trimmedText(source.authorizationId)
  return {
    agentId,
    botAgentId,
    ...(authorizationId && { authorizationId }),
    ...(source.signInFirst === true && botAgentId && { signInFirst: true as const }),
  }
}

export const readOnboardingBotResult = () =>
  botResult === undefined ? normalizeBotResult(readSessionJson(ONBOARDING_KEYS.botResult)) : botResult

export function writeOnboardingBotResult(result: unknown) {
  botResult = normalizeBotResult(result)
  if (botResult) safeSessionSet(ONBOARDING_KEYS.botResult, JSON.stringify(botResult))
  else safeSessionRemove(ONBOARDING_KEYS.botResult)
}

export const clearOnboardingBotResult = () => writeOnboardingBotResult(null)

export const writeOnboardingBotDraft = (draft: OnboardingBotDraft) =>
  safeSessionSet(ONBOARDING_KEYS.botDraft, JSON.stringify(draft))

export const clearOnboardingBotDraft = () => safeSessionRemove(ONBOARDING_KEYS.botDraft)

export function readOnboardingBotDraft(): OnboardingBotDraft | null {
  const stored = readSessionJson(ONBOARDING_KEYS.botDraft)
  if (!isRecord(stored)) return null
  const draft: OnboardingBotDraft = {
    display_name: asText(stored.display_name),
    avatar_url: asText(stored.avatar_url),
    chat_model_id: asText(stored.chat_model_id),
    agentType: isDirectBotAgentRuntime(stored.agentType) ? stored.agentType : TAVRO_AGENT_VALUE,
  }
  writeOnboardingBotDraft(draft)
  return draft
}

export const isOnboardingForced = () => safeLocalGet(ONBOARDING_KEYS.forceOnboarding)?.trim() === '1'

export function resetOnboardingSession() {
  botResult = null
  for (const key of [...BOT_SESSION_KEYS, ...LEGACY_SESSION_KEYS]) safeSessionRemove(key)
}

export function resetOnboardingState() {
  onboardingStep.value = 0
  onboardingTeamId.value = ''
  onboardingCompleting.value = false
  onboardingIntroTextVisible.value = false
}

export function forgetOnboarding() {
  safeLocalRemove(ONBOARDING_KEYS.introSeen)
  resetOnboardingSession()
  resetOnboardingState()
}
