/*
 * Lists, creates, changes and deletes the agents of a bot, and answers what an agent offers. What
 * clients see of an agent is its record; usedPercent and the deleted mark sit beside it in the
 * stored entry. The writing routes run their guards before they change anything: a name has to be
 * free within the bot, and its default agent can't be disabled or deleted.
 */
import { randomUUID } from 'node:crypto'
import { acpOffer } from '../chat/agents/acp'
import { directControls } from '../chat/agents/direct'
import { pause } from '../chat/pace'
import { usableWorkdir } from '../chat/workdirs'
import { Failure } from '../core/failure'
import { dataPlane, del, get, patch, post } from '../core/route'
import type { State } from '../core/state'
import { acpProfiles, agentOf, agents, agentsOf, API_KEY_KINDS, quotaOf, usableAgent } from '../world/agents'
import type { Bot } from '../world/bots'
import { settingsOf } from './bot-settings'

/** An ACP agent has to be launched before it can say what it offers. */
const LAUNCH_MS = 1000

/**
 * Names are compared without regard to case, so "Helper" and "helper" collide. With ownId an agent
 * is left out of the comparison, which lets it keep its name or change only the case; a new agent
 * passes none.
 */
function refuseTakenName(state: State, botId: string, name: string, ownId?: string) {
  const isTaken = agentsOf(state, botId).some(
    ({ record }) => record.id !== ownId && record.name.toLowerCase() === name.toLowerCase(),
  )
  if (isTaken) throw new Failure(409, 'bot_agent.name_taken')
}

/**
 * Keeps the default in the bot's settings from pointing at an agent that is disabled or deleted.
 */
function refuseDefaultAgent(state: State, bot: Bot, id: string) {
  if (settingsOf(state, bot).default_bot_agent_id === id) throw new Failure(409, 'bot_agent.default_in_use')
}

export default dataPlane(
  get('/acp/profiles', () => ({ items: acpProfiles })),
  get('/bots/{bot_id}/agents', ({ state, bot }) => ({
    items: agentsOf(state, bot.id).map(({ record }) => record),
  })),
  get('/bots/{bot_id}/agents/{id}', ({ state, bot, params }) => agentOf(state, bot.id, params.id).record),

  post('/bots/{bot_id}/agents', { needs: 'manage' }, (call) => {
    const { state, bot } = call
    const { name, runtime, enabled = true, metadata = {} } = call.body('name', 'runtime')
    const isDirect = API_KEY_KINDS.has(runtime)
    // Besides 'acp', only the runtimes in API_KEY_KINDS are accepted.
    if (!isDirect && runtime !== 'acp') throw new Failure(400, 'bot_agent.invalid_runtime')
    refuseTakenName(state, bot.id, name)
    // Spreading false adds nothing, so an 'acp' record has neither reports_quota nor dependency.
    // For 'grok-build' reports_quota is there, but false.
    const record = {
      id: randomUUID(),
      name,
      runtime,
      enabled,
      metadata,
      ...(isDirect && { reports_quota: runtime !== 'grok-build', dependency: { dependency_id: runtime } }),
    }
    agents(state).set(record.id, { botId: bot.id, record, usedPercent: 0 })
    return record
  }),

  patch('/bots/{bot_id}/agents/{id}', { needs: 'manage' }, (call) => {
    const { record } = agentOf(call.state, call.bot.id, call.params.id)
    // A field that is left out falls back to its present value. Metadata that is sent replaces the
    // old metadata as a whole and is not merged into it.
    const { name = record.name, enabled = record.enabled, metadata = record.metadata } = call.body()
    refuseTakenName(call.state, call.bot.id, name, record.id)
    // Only the step from enabled to disabled is checked, so other changes to the default agent go
    // through.
    if (record.enabled && !enabled) refuseDefaultAgent(call.state, call.bot, record.id)
    // Writes into the stored record itself, so the checks have to come first.
    return Object.assign(record, { name, enabled, metadata })
  }),

  del('/bots/{bot_id}/agents/{id}', { needs: 'manage' }, ({ state, bot, params }) => {
    const agent = agentOf(state, bot.id, params.id)
    refuseDefaultAgent(state, bot, params.id)
    // The entry is only marked and stays in the agents map.
    agent.deleted = true
  }),

  get('/bots/{bot_id}/agents/{id}/quota', { needs: 'chat' }, ({ state, bot, params }) => {
    const agent = agentOf(state, bot.id, params.id)
    // Refuses both a reports_quota of false and a record without the field, such as that of an
    // 'acp' agent.
    if (!agent.record.reports_quota) throw new Failure(409, 'agent_credential.usage_unavailable')
    return quotaOf(agent)
  }),

  get('/bots/{bot_id}/agents/{id}/runtime-controls', { needs: 'chat' }, ({ state, bot, params, query }) => {
    const { runtime, metadata } = agentOf(state, bot.id, params.id).record
    const workdirId = query.get('workdir_id')
    if (workdirId) usableWorkdir(state, bot, workdirId)
    return directControls(runtime, { modeId: metadata.permission_mode })
  }),

  get('/bots/{bot_id}/acp-options', { needs: 'workspace_exec' }, async ({ state, bot, query }) => {
    const agentId = query.get('acp_agent_id') ?? ''
    // The id is compared in lower case, while the answer repeats it as it was sent.
    if (!acpProfiles.some(({ id }) => id === agentId.toLowerCase()))
      throw new Failure(400, 'acp.request_invalid')
    const botAgentId = query.get('bot_agent_id')
    if (botAgentId) usableAgent(state, bot.id, botAgentId)
    // Waits only after the checks, so a bad request is refused without the delay of a launch.
    await pause(state, LAUNCH_MS, state.uptime)
    return { ...acpOffer({ modelId: query.get('model_id') ?? undefined }), agent_id: agentId }
  }),
)
