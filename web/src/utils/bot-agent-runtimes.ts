import { oneOf } from './one-of'

/** The coding agents that a bot runs itself, without a protocol between them; pickers show them in this order. */
export const DIRECT_BOT_AGENT_RUNTIMES = ['codex', 'claude-code', 'grok-build'] as const
export type DirectAgentRuntime = (typeof DIRECT_BOT_AGENT_RUNTIMES)[number]

export const isDirectBotAgentRuntime = oneOf(DIRECT_BOT_AGENT_RUNTIMES)
