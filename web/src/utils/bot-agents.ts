/** Reads the records of the external agents that are attached to a bot. */
import type { AcpProfile, BotAgent } from '@tavro/sdk'
import {
  type BotAgentRuntime,
  DIRECT_BOT_AGENT_AUTH_MODES,
  DIRECT_BOT_AGENT_RUNTIMES,
  isAgentAuthMode,
  isDeviceLoginAuthMode,
  isDirectBotAgentRuntime,
  normalizeAgentID,
} from './bot-agent-runtimes'
import { externalAgentDisplayName, externalAgentIcon } from './external-agents'
import { trimmedText } from './records'

export type { BotAgent }

type MaybeAgent = BotAgent | null | undefined

interface AgentSession {
  bot_agent_id?: string
  metadata?: Record<string, unknown>
  runtime_metadata?: Record<string, unknown>
}

export interface BotAgentRuntimeOption {
  /** The agent id. */
  value: string
  runtime: BotAgentRuntime
  label: string
  description?: string
  keywords: string[]
}

export function botAgentProvider(agent: MaybeAgent): string {
  const runtime = normalizeAgentID(agent?.runtime)
  return normalizeAgentID(agent?.metadata?.provider) || (isDirectBotAgentRuntime(runtime) ? runtime : '')
}

export const botAgentName = (agent: MaybeAgent) =>
  trimmedText(agent?.name) || externalAgentDisplayName(botAgentProvider(agent))

export const botAgentIcon = (agent: MaybeAgent, color = false) =>
  externalAgentIcon(botAgentProvider(agent), color)

/** A record without the flag is enabled. */
export const isBotAgentEnabled = (agent: BotAgent) => agent.enabled !== false

/**
 * Whether a direct agent is set up; null for an ACP agent, which is judged by its profile. Only the runtime knows
 * whether an account is signed in.
 */
export function isDirectBotAgentConfigured(agent: MaybeAgent): boolean | null {
  const runtime = normalizeAgentID(agent?.runtime)
  if (!isDirectBotAgentRuntime(runtime)) return null
  const auth = normalizeAgentID(agent?.metadata?.auth)
  if (!isAgentAuthMode(auth) || !DIRECT_BOT_AGENT_AUTH_MODES[runtime].includes(auth)) return false
  return isDeviceLoginAuthMode(auth) || !!trimmedText(agent?.agent_credential_id)
}

/** The id of the agent that answers in a session. */
export function sessionAgentProvider(
  runtimeType: string,
  { bot_agent_id, metadata, runtime_metadata }: AgentSession,
  agents: readonly BotAgent[],
): string {
  const runtime = normalizeAgentID(runtimeType)
  if (isDirectBotAgentRuntime(runtime)) return runtime
  const agentId = bot_agent_id?.trim()
  if (agentId) return botAgentProvider(agents.find(({ id }) => id === agentId))
  return normalizeAgentID(runtime_metadata?.acp_agent_id ?? metadata?.acp_agent_id)
}

/** A name that none of the bot's agents has: "Codex", then "Codex 2". */
export function suggestBotAgentName(provider: string, agents: readonly BotAgent[], fallback = ''): string {
  const base = fallback.trim() || externalAgentDisplayName(provider, provider)
  const taken = new Set(agents.map(({ name }) => trimmedText(name).toLocaleLowerCase()).filter(Boolean))
  let name = base
  for (let number = 2; taken.has(name.toLocaleLowerCase()); number++) name = `${base} ${number}`
  return name
}

/** The agents that can be added to a bot: the direct runtimes, then the server's profiles. */
export function botAgentRuntimeOptions(profiles: readonly AcpProfile[]): BotAgentRuntimeOption[] {
  const direct = DIRECT_BOT_AGENT_RUNTIMES.map((runtime) => {
    const label = externalAgentDisplayName(runtime)
    return { value: runtime, runtime, label, keywords: [runtime, label] }
  })
  const published = profiles.flatMap((profile): BotAgentRuntimeOption[] => {
    const id = normalizeAgentID(profile.id)
    if (!id || isDirectBotAgentRuntime(id)) return []
    const label = trimmedText(profile.display_name) || externalAgentDisplayName(id)
    const description = trimmedText(profile.description) || undefined
    return [
      { value: id, runtime: 'acp', label, description, keywords: [id, label, profile.description ?? ''] },
    ]
  })
  return [...direct, ...published]
}
