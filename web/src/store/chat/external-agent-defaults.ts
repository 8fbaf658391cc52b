/** The external agent with which a bot's new chats start, as its settings name it. */
import type { BotSettings } from '@tavro/sdk'
import { isDirectBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import type { IsCurrent } from '@/utils/generation'
import { trimmedText } from '@/utils/records'
import { normalizedExternalAgentInput } from './external-agent-input'
import type { ExternalAgentOrchestration } from './external-agent-orchestration'
import type { ExternalAgentStaging } from './external-agent-staging'
import type { ChatSelection, ExternalAgentInput, UserScopeGeneration } from './types'

type AgentSettings = Partial<
  Pick<BotSettings, 'chat_runtime' | 'chat_acp_agent_id' | 'chat_acp_project_path' | 'default_bot_agent_id'>
>

export interface ExternalAgentDefaultsDeps {
  selection: ChatSelection
  staging: ExternalAgentStaging
  orchestration: ExternalAgentOrchestration
  userScopeGeneration: UserScopeGeneration
  fetchSettings: (botId: string) => Promise<AgentSettings>
}

function defaultAgentId({ chat_runtime, chat_acp_agent_id }: AgentSettings): string {
  if (isDirectBotAgentRuntime(chat_runtime)) return chat_runtime
  return chat_runtime === 'acp_agent' ? trimmedText(chat_acp_agent_id) : ''
}

function defaultInput(settings: AgentSettings): ExternalAgentInput | null {
  const agentId = defaultAgentId(settings)
  if (!agentId) return null
  return normalizedExternalAgentInput({
    runtime: settings.chat_runtime === 'acp_agent' ? 'acp' : agentId,
    agentId,
    botAgentId: settings.default_bot_agent_id,
    projectPath: settings.chat_acp_project_path,
  })
}

export function createExternalAgentDefaults(deps: ExternalAgentDefaultsDeps) {
  const { staging, orchestration } = deps
  const { currentBotId, sessionId, explicitSelection } = deps.selection

  /** A chat must open even when the settings can't be read; nothing is recorded then, so the next call asks again. */
  const readSettings = (botId: string) => deps.fetchSettings(botId).catch(() => undefined)

  async function inputFromSettings(botId: string): Promise<ExternalAgentInput | null> {
    if (!botId) return null
    const isSameUser = deps.userScopeGeneration.begin()
    const settings = await readSettings(botId)
    if (!settings || !isSameUser()) return null
    const input = defaultInput(settings)
    staging.rememberDefaultExternalAgentInput(botId, input)
    return input
  }

  const isUndecided = () => !sessionId.value && !explicitSelection.value

  function stageDefault(input: ExternalAgentInput | null) {
    if (input && !staging.pendingExternalAgentMatchesInput(input))
      orchestration.stageDefaultExternalAgentSession(input)
  }

  return {
    defaultRuntimeIsExternalAgent: async (botId: string) => (await inputFromSettings(botId)) !== null,

    async stageFromSettings(isNewestSelection: IsCurrent) {
      const botId = trimmedText(currentBotId.value)
      if (!botId || !isUndecided()) return
      const cached = staging.cachedDefaultExternalAgentInput(botId)
      if (cached.loaded) return stageDefault(cached.input)
      const input = await inputFromSettings(botId)
      const isCurrent = isNewestSelection() && botId === trimmedText(currentBotId.value)
      if (isCurrent && isUndecided()) stageDefault(input)
    },

    /** What the settings say about this agent, when it is the bot's default. */
    async settingsForAgent(
      botId: string,
      agentId: string,
    ): Promise<{ botAgentId?: string; projectPath?: string }> {
      const settings = await readSettings(botId)
      if (!settings || defaultAgentId(settings) !== agentId) return {}
      return {
        botAgentId: trimmedText(settings.default_bot_agent_id) || undefined,
        projectPath: trimmedText(settings.chat_acp_project_path) || undefined,
      }
    },
  }
}
