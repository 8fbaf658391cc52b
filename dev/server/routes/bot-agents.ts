import { acpOffer } from '../chat/agents/acp'
import { directControls } from '../chat/agents/direct'
import { pause } from '../chat/pace'
import { usableWorkdir } from '../chat/workdirs'
import { Failure } from '../core/failure'
import { dataPlane, get } from '../core/route'
import { acpProfiles, agentOf, agentsOf, quotaOf, usableAgent } from '../world/agents'

/** An ACP agent has to be launched before it can say what it offers. */
const LAUNCH_MS = 1000

export default dataPlane(
  get('/acp/profiles', () => ({ items: acpProfiles })),
  get('/bots/{bot_id}/agents', ({ state, bot }) => ({
    items: agentsOf(state, bot.id).map(({ record }) => record),
  })),
  get('/bots/{bot_id}/agents/{id}', ({ state, bot, params }) => agentOf(state, bot.id, params.id).record),

  get('/bots/{bot_id}/agents/{id}/quota', { needs: 'chat' }, ({ state, bot, params }) => {
    const agent = agentOf(state, bot.id, params.id)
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
    if (!acpProfiles.some(({ id }) => id === agentId.toLowerCase()))
      throw new Failure(400, 'acp.request_invalid')
    const botAgentId = query.get('bot_agent_id')
    if (botAgentId) usableAgent(state, bot.id, botAgentId)
    await pause(state, LAUNCH_MS, state.uptime)
    return { ...acpOffer({ modelId: query.get('model_id') ?? undefined }), agent_id: agentId }
  }),
)
