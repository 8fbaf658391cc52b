/** The runtimes of external agents, and the ways in which the direct ones sign in. */
import { oneOf } from './one-of'

export const BOT_AGENT_RUNTIME_CODEX = 'codex'
export const BOT_AGENT_RUNTIME_CLAUDE_CODE = 'claude-code'
export const BOT_AGENT_RUNTIME_GROK_BUILD = 'grok-build'

/** The coding agents that a bot runs itself, without a protocol between them; pickers show them in this order. */
export const DIRECT_BOT_AGENT_RUNTIMES = [
  BOT_AGENT_RUNTIME_CODEX,
  BOT_AGENT_RUNTIME_CLAUDE_CODE,
  BOT_AGENT_RUNTIME_GROK_BUILD,
] as const
export type DirectAgentRuntime = (typeof DIRECT_BOT_AGENT_RUNTIMES)[number]
export type BotAgentRuntime = DirectAgentRuntime | 'acp'

export const isDirectBotAgentRuntime = oneOf(DIRECT_BOT_AGENT_RUNTIMES)

/** In these modes the runtime signs in by itself, in its workspace, and the server stores no credential. */
const DEVICE_LOGIN_AUTH_MODES = ['chatgpt', 'grok_account', 'claude_account'] as const
export type DeviceLoginAuthMode = (typeof DEVICE_LOGIN_AUTH_MODES)[number]
export type AgentAuthMode = DeviceLoginAuthMode | 'api_key'

export const isDeviceLoginAuthMode = oneOf(DEVICE_LOGIN_AUTH_MODES)
export const isAgentAuthMode = oneOf<AgentAuthMode>([...DEVICE_LOGIN_AUTH_MODES, 'api_key'])

/** The first mode of a runtime is its default. */
export const DIRECT_BOT_AGENT_AUTH_MODES: Record<
  DirectAgentRuntime,
  readonly [AgentAuthMode, ...AgentAuthMode[]]
> = {
  codex: ['chatgpt', 'api_key'],
  'claude-code': ['claude_account', 'api_key'],
  'grok-build': ['grok_account', 'api_key'],
}

export const DIRECT_BOT_AGENT_API_KEY_AUTH_KIND: Record<DirectAgentRuntime, string> = {
  codex: 'openai_api_key',
  'claude-code': 'anthropic_api_key',
  'grok-build': 'xai_api_key',
}

/** Catalog keys. */
export const AGENT_AUTH_MODE_COPY: Record<AgentAuthMode, { label: string; description: string }> = {
  chatgpt: { label: 'bots.agent.authChatGPT', description: 'bots.agent.authChatGPTDescription' },
  grok_account: { label: 'bots.agent.grokAccount', description: 'bots.agent.authGrokAccountDescription' },
  claude_account: {
    label: 'bots.agent.claudeAccount',
    description: 'bots.agent.authClaudeAccountDescription',
  },
  api_key: { label: 'bots.agent.apiKey', description: 'bots.agent.authApiKeyDescription' },
}

type DeviceLoginCopy = Record<
  'agentDescription' | 'connectedDescription' | 'hint' | 'success' | 'failed',
  string
>

/** Catalog keys. */
export const DEVICE_LOGINS: Record<DeviceLoginAuthMode, DeviceLoginCopy> = {
  chatgpt: {
    agentDescription: 'bots.agent.chatgptAccountDescription',
    connectedDescription: 'bots.agent.chatgptAccountConnectedDescription',
    hint: 'bots.agent.codexDeviceHint',
    success: 'bots.agent.codexLoginSuccess',
    failed: 'bots.agent.codexLoginFailed',
  },
  grok_account: {
    agentDescription: 'bots.agent.grokAccountDescription',
    connectedDescription: 'bots.agent.grokAccountConnectedDescription',
    hint: 'bots.agent.grokDeviceHint',
    success: 'bots.agent.grokLoginSuccess',
    failed: 'bots.agent.grokLoginFailed',
  },
  claude_account: {
    agentDescription: 'bots.agent.claudeAccountDescription',
    connectedDescription: 'bots.agent.claudeAccountConnectedDescription',
    hint: 'bots.agent.claudeAuthorizationHint',
    success: 'bots.agent.claudeLoginSuccess',
    failed: 'bots.agent.claudeLoginFailed',
  },
}

export const normalizeAgentID = (id: unknown) => (typeof id === 'string' ? id.trim().toLowerCase() : '')

/** Empty for a value that names no runtime. */
export function normalizeBotAgentRuntime(value: unknown): BotAgentRuntime | '' {
  const runtime = normalizeAgentID(value)
  return runtime === 'acp' || isDirectBotAgentRuntime(runtime) ? runtime : ''
}

/** The runtime for a provider: whatever isn't a direct agent runs over ACP. */
export const botAgentRuntimeForProvider = (provider: unknown): BotAgentRuntime =>
  normalizeBotAgentRuntime(provider) || 'acp'

/** The metadata with which a new direct agent starts. */
export const directBotAgentMetadata = (runtime: unknown) =>
  isDirectBotAgentRuntime(runtime)
    ? { provider: runtime, auth: DIRECT_BOT_AGENT_AUTH_MODES[runtime][0] }
    : undefined
