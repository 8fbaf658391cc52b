import type { BotSettings } from '@tavro/sdk'
import { isAgentRuntimeType } from '@/store/chat-list.utils'
import { normalizedExternalAgentInput } from '@/store/chat/external-agent-input'
import type { ExternalAgentInput } from '@/store/chat/types'
import { type ACPProfile, findACPProfile, isACPAgentConfigured } from '@/utils/acp-profiles'
import { normalizeBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import {
  type BotAgent,
  botAgentProvider,
  isBotAgentEnabled,
  isDirectBotAgentConfigured,
} from '@/utils/bot-agents'
import { trimmedText } from '@/utils/records'

/** A read from the server. Without data and not loading, it has failed. */
interface Source<Data> {
  data?: Data
  loading: boolean
}

export interface DefaultAgentSources {
  settings: Source<
    Partial<Pick<BotSettings, 'chat_runtime' | 'default_bot_agent_id' | 'chat_acp_project_path'>>
  >
  agents: Source<readonly BotAgent[]>
  profiles: Source<readonly ACPProfile[]>
  mayRunCommands: boolean
}

export interface DefaultAgentAvailability {
  input?: ExternalAgentInput
  /** Why the bot's default agent can't be used. */
  messageKey?: string
  loading?: boolean
}

const notThere = ({ loading }: Source<unknown>): DefaultAgentAvailability =>
  loading
    ? { messageKey: 'chat.defaultExternalAgentLoading', loading }
    : { messageKey: 'chat.defaultAgentUnavailable' }

/** The external agent that a bot's new chats start with; neither input nor message when the bot names none. */
export function defaultAgentAvailability(sources: DefaultAgentSources): DefaultAgentAvailability {
  const { agents, profiles } = sources
  const settings = sources.settings.data
  if (!settings) return { loading: sources.settings.loading }
  if (!isAgentRuntimeType(settings.chat_runtime ?? '')) return {}
  if (!sources.mayRunCommands) return { messageKey: 'chat.defaultAgentNoWorkspaceExec' }
  const botAgentId = trimmedText(settings.default_bot_agent_id)
  if (!botAgentId) return { messageKey: 'chat.defaultAgentMissing' }
  if (!agents.data) return notThere(agents)
  const agent = agents.data.find(({ id }) => id === botAgentId)
  if (!agent || !isBotAgentEnabled(agent)) return { messageKey: 'chat.defaultAgentDisabled' }

  const agentId = botAgentProvider(agent)
  let isConfigured = isDirectBotAgentConfigured(agent)
  if (isConfigured === null) {
    if (!profiles.data) return notThere(profiles)
    const profile = findACPProfile(profiles.data, agentId)
    if (!profile) return { messageKey: 'chat.defaultAgentUnavailable' }
    isConfigured = isACPAgentConfigured(agent, profile)
  }
  if (!isConfigured) return { messageKey: 'chat.defaultAgentNotConfigured' }
  const runtime = normalizeBotAgentRuntime(agent.runtime) || 'acp'
  return {
    input: normalizedExternalAgentInput({
      botAgentId,
      runtime,
      agentId,
      projectPath: settings.chat_acp_project_path,
    }),
  }
}
