/*
 * Decides which agents can be picked as a bot's default, and turns the pick into fields of the
 * settings form. A direct runtime goes into `chat_runtime` itself; any other is stored as
 * `acp_agent`, with the agent's provider in `chat_acp_agent_id`.
 */
import type { AcpProfile, BotAgent } from '@tavro/sdk'
import { findACPProfile, isACPAgentConfigured } from '@/utils/acp-profiles'
import { isDirectBotAgentRuntime, normalizeBotAgentRuntime } from '@/utils/bot-agent-runtimes'
import { botAgentProvider, isBotAgentEnabled, isDirectBotAgentConfigured } from '@/utils/bot-agents'
import { trimmedText } from '@/utils/records'
import { DEFAULT_SETTINGS_FORM, type SettingsForm } from './settings-form'

export function isSelectableAgent(agent: BotAgent, profiles: readonly AcpProfile[]): boolean {
  if (!trimmedText(agent.id) || !isBotAgentEnabled(agent)) return false
  const profile = findACPProfile(profiles, botAgentProvider(agent))
  // A plain false from the direct check is final. Only null or undefined moves on to the ACP
  // profile, which must exist and be configured.
  return isDirectBotAgentConfigured(agent) ?? (!!profile && isACPAgentConfigured(agent, profile))
}

/** The settings that make `agent` the default; without an agent, those for the built-in one. */
export function defaultAgentFields(form: SettingsForm, agent: BotAgent | undefined): Partial<SettingsForm> {
  // Project path and mode are left out, so this result doesn't reset them.
  if (!agent) return { default_bot_agent_id: '', chat_runtime: 'model', chat_acp_agent_id: '' }
  const runtime = normalizeBotAgentRuntime(agent.runtime)
  const isDirect = isDirectBotAgentRuntime(runtime)
  return {
    default_bot_agent_id: trimmedText(agent.id),
    chat_runtime: isDirect ? runtime : 'acp_agent',
    chat_acp_agent_id: isDirect ? '' : botAgentProvider(agent),
    chat_acp_project_path: form.chat_acp_project_path || DEFAULT_SETTINGS_FORM.chat_acp_project_path,
    chat_acp_project_mode: form.chat_acp_project_mode || DEFAULT_SETTINGS_FORM.chat_acp_project_mode,
  }
}
