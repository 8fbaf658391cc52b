/** Finds an API key that this window has staged on the server for a bot of the current team that doesn't exist yet. */
import { type DirectAgentRuntime, isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { asRecord } from '@/utils/records'
import { readSessionJson, safeSessionSet } from '@/utils/safe-storage'
import { getCurrentTeamId } from './api-client'

export const AGENT_AUTHORIZATION_KEYS = {
  form: 'tavro:new-bot:agent-authorization',
  onboarding: 'tavro:onboarding:agent-authorization',
} as const

export function readAgentAuthorizationDraft(
  key: string,
): { id: string; runtime: DirectAgentRuntime } | undefined {
  const { id, runtime, teamId } = asRecord(readSessionJson(key))
  if (teamId !== getCurrentTeamId()) return undefined
  return typeof id === 'string' && isDirectBotAgentRuntime(runtime) ? { id, runtime } : undefined
}

export function writeAgentAuthorizationDraft(key: string, { id, runtime }: { id: string; runtime: string }) {
  safeSessionSet(key, JSON.stringify({ id, runtime, teamId: getCurrentTeamId() }))
}
