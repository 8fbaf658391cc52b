/** What is applied once the bot exists: grants, agent, settings, the agent's tool. Every step can be repeated. */
import {
  type BotAgent,
  type BotSettingsChange,
  getBotsByBotIdAgents,
  getBotsByBotIdAgentsById,
  patchBotsByBotIdAgentsById,
  postBotsByBotIdAgents,
  postBotsByBotIdAgentsByIdCredentialClaim,
  postBotsByBotIdUserAccess,
  putBotsByBotIdSettings,
} from '@tavro/sdk'
import { isApiErrorCode } from '@/lib/api-error'
import type { BotCreateSettings, BotCreateStartOptions } from '@/lib/created-bot-session'
import { botAgentRuntimeForProvider } from '@/utils/bot-agent-runtimes'
import { externalAgentDisplayName } from '@/utils/external-agents'
import {
  addLine,
  callOptions,
  type Creation,
  describeFailure,
  directRuntimeOf,
  fail,
  finishLine,
  saveSession,
} from './creation'
import { installCreatedAgent } from './install-agent'

export interface SetupResult {
  settingsApplied: boolean
  agentApplied: boolean
  agentId?: string
}
export const NOTHING_APPLIED: Readonly<SetupResult> = { settingsApplied: false, agentApplied: false }

/** `recovering`: an earlier attempt may have created the agent although its answer was lost. */
export async function applySetup(
  creation: Creation,
  botId: string,
  recovering: boolean,
): Promise<SetupResult> {
  const { options } = creation
  const settings = settingsBody(options.settings)
  const hasSettings = Object.keys(settings).length > 0
  const isDirect = !!directRuntimeOf(creation)
  const result: SetupResult = { settingsApplied: !hasSettings, agentApplied: !options.agent }
  let inSettings = false

  async function writeSettings(body: BotSettingsChange) {
    inSettings = true
    await putBotsByBotIdSettings({ ...callOptions(creation), path: { bot_id: botId }, body })
    inSettings = false
  }

  const grantFailure = await applyGrants(creation, botId)
  try {
    if (hasSettings || options.agent) addLine(creation, { kind: 'applying-settings', status: 'running' })
    const agent = options.agent && (await attachAgent(creation, botId, options.agent, recovering))
    result.agentId = agent?.id

    if (agent && !isDirect) await writeSettings({ ...settings, default_bot_agent_id: agent.id })
    else if (hasSettings) await writeSettings(settings)
    result.settingsApplied = true
    creation.modelConfigured ||= !!settings.chat_model_id
    finishLine(creation)

    // A direct agent can't answer without its tool, so it stays off until that is installed.
    if (agent && isDirect) {
      addLine(creation, {
        kind: 'installing-agent',
        status: 'running',
        message: externalAgentDisplayName(agent.runtime, agent.name),
      })
      await installCreatedAgent(creation, botId, agent)
      if (!agent.enabled) {
        await patchBotsByBotIdAgentsById({
          ...callOptions(creation),
          path: { bot_id: botId, id: agent.id },
          body: { enabled: true },
        })
      }
      await writeSettings({ default_bot_agent_id: agent.id })
      finishLine(creation)
    }
    result.agentApplied = true
  } catch (error) {
    fail(creation, isDirect ? 'setup-error' : 'ready', { ...describeFailure(error), inSettings })
    return result
  }

  if (grantFailure) {
    fail(creation, 'ready', grantFailure)
  } else {
    addLine(creation, { kind: 'ready', status: 'done' })
    creation.status = 'ready'
    saveSession(creation)
  }
  return result
}

/**
 * Applies the setup to a bot that has no workspace. Only an agent's tool needs one, so a direct agent stays off.
 * Resolves to the last failure.
 */
export async function applyWithoutWorkspace(creation: Creation, botId: string) {
  const { options } = creation
  const body: BotSettingsChange = settingsBody(options.settings)
  let failure = await applyGrants(creation, botId)
  try {
    const agent = options.agent && (await attachAgent(creation, botId, options.agent, true))
    if (agent && !directRuntimeOf(creation)) body.default_bot_agent_id = agent.id
  } catch (error) {
    failure = describeFailure(error)
  }
  if (Object.keys(body).length === 0) return failure
  try {
    await putBotsByBotIdSettings({ ...callOptions(creation), path: { bot_id: botId }, body })
  } catch (error) {
    return describeFailure(error)
  }
  creation.modelConfigured = !!body.chat_model_id
  // Like a grant, a choice is applied once: it may be changed in the bot's settings before the next attempt.
  const agent = body.default_bot_agent_id ? undefined : options.agent
  creation.options = { ...options, agent, settings: undefined }
  saveSession(creation)
  return failure
}

const settingsBody = (settings: BotCreateSettings = {}): BotCreateSettings =>
  Object.fromEntries(Object.entries(settings).filter(([, value]) => value !== undefined && value !== ''))

/** Writes the pending grants. A grant that fails stays pending for the next attempt. Resolves to the last failure. */
async function applyGrants(creation: Creation, botId: string) {
  let failure
  for (const grant of creation.pendingGrants) {
    const { subject_type, permissions } = grant
    const user_id = subject_type === 'user' ? grant.user_id : undefined
    try {
      if (permissions.length > 0 && (subject_type === 'everyone' || user_id)) {
        await postBotsByBotIdUserAccess({
          ...callOptions(creation),
          path: { bot_id: botId },
          body: { subject_type, user_id, permissions },
        })
      }
    } catch (error) {
      // On a new bot, a grant that exists comes from an earlier attempt whose answer was lost.
      if (!isApiErrorCode(error, 'bot_access.grant_exists')) {
        failure = describeFailure(error)
        continue
      }
    }
    creation.pendingGrants = creation.pendingGrants.filter((pending) => pending !== grant)
    saveSession(creation)
  }
  return failure
}

async function attachAgent(
  creation: Creation,
  botId: string,
  { name, provider, metadata = { provider }, authorizationId }: NonNullable<BotCreateStartOptions['agent']>,
  recovering: boolean,
): Promise<BotAgent & { id: string }> {
  const call = callOptions(creation)
  const runtime = botAgentRuntimeForProvider(provider)
  let agent = recovering ? await findAgent(creation, botId, runtime) : creation.createdAgent
  const needsCredential = !!authorizationId && !agent?.agent_credential_id
  // The chosen sign-in mode doesn't survive a reload, but only an API key is ever staged.
  const wanted = recovering && needsCredential ? { ...metadata, auth: 'api_key' } : metadata

  if (!agent?.id) {
    const body = {
      name: name.trim(),
      runtime,
      metadata: wanted,
      ...(runtime !== 'acp' && { enabled: false }),
    }
    agent = { runtime, ...(await postBotsByBotIdAgents({ ...call, path: { bot_id: botId }, body })).data }
  }
  creation.createdAgent = agent
  saveSession(creation)
  const id = agent.id?.trim()
  if (!id) throw new Error('Created Agent has no ID')

  if (needsCredential) {
    const path = { bot_id: botId, id }
    if (recovering && agent.metadata?.auth !== wanted.auth) {
      agent = (await patchBotsByBotIdAgentsById({ ...call, path, body: { metadata: wanted } })).data
    }
    const { data: credential } = await postBotsByBotIdAgentsByIdCredentialClaim({
      ...call,
      path,
      body: { authorization_id: authorizationId },
    })
    agent = { ...agent, agent_credential_id: credential.id }
    creation.createdAgent = agent
  }
  return { ...agent, id }
}

async function findAgent(creation: Creation, botId: string, runtime: string): Promise<BotAgent | undefined> {
  const call = callOptions(creation)
  const id = creation.createdAgent?.id
  if (id) return (await getBotsByBotIdAgentsById({ ...call, path: { bot_id: botId, id } })).data
  const { data } = await getBotsByBotIdAgents({ ...call, path: { bot_id: botId } })
  return data.items?.find((agent) => agent.runtime === runtime)
}
