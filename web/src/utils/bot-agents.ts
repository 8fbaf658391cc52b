import { isDirectBotAgentRuntime } from './bot-agent-runtimes'
import { normalizeAgentID } from './external-agents'

/** An external agent that somebody attached to a bot. */
export interface BotAgent {
  id?: string
  name?: string
  /** A direct runtime, or "acp". */
  runtime?: string
  metadata?: Record<string, unknown>
}

interface AgentSession {
  bot_agent_id?: string
  metadata?: Record<string, unknown>
  runtime_metadata?: Record<string, unknown>
}

export function botAgentProvider(agent: BotAgent | undefined): string {
  const runtime = normalizeAgentID(agent?.runtime)
  return normalizeAgentID(agent?.metadata?.provider) || (isDirectBotAgentRuntime(runtime) ? runtime : '')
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
