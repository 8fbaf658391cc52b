/*
 * Stores the approval settings for a bot's tools on one workspace target, once the target is known
 * to be the bot's.
 */
import { Failure } from '../core/failure'
import { dataPlane, put } from '../core/route'
import { workspaceTargetsOf } from '../world/computers'
import { setToolApproval } from '../world/tool-approval'

export default dataPlane(
  put('/bots/{bot_id}/workspace-targets/{target_id}/tool-approval', { needs: 'manage' }, (call) => {
    const { state, bot, params } = call
    if (!workspaceTargetsOf(state, bot).some(({ target_id }) => target_id === params.target_id)) {
      throw new Failure(404, 'http.not_found')
    }
    const body = call.body()
    const config = body.tool_approval_config
    // Each mode arrives twice, flat and inside the config, and both must agree: read "ask" beside
    // a config mode of "deny" gives 400.
    const isValid = (['read', 'write', 'exec'] as const).every(
      (tool) => ['allow', 'ask', 'deny'].includes(body[tool]) && config?.[tool]?.mode === body[tool],
    )
    if (!isValid) throw new Failure(400, 'tool_approval.request_invalid')
    setToolApproval(state, bot, params.target_id, config)
  }),
)
