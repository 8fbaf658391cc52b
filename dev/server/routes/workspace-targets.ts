/*
 * Shows where a bot can work, and lends or withdraws users' computers as further targets. The
 * access entries are the shared state: lending adds to them, the primary route marks one, and
 * removal deletes by target id.
 */
import { Failure } from '../core/failure'
import { dataPlane, del, get, put } from '../core/route'
import {
  accessOf,
  computerAccess,
  computerOf,
  grantAccess,
  remoteTarget,
  workspaceTargetsOf,
} from '../world/computers'
import { toolApprovalOf } from '../world/tool-approval'

export default dataPlane(
  get('/bots/{bot_id}/workspace-targets', { needs: 'workspace_read' }, ({ state, bot }) => ({
    targets: workspaceTargetsOf(state, bot).map((target) => ({
      ...target,
      ...toolApprovalOf(state, bot, target.target_id),
    })),
  })),

  put('/bots/{bot_id}/workspace-targets/primary', { needs: 'manage' }, (call) => {
    const { state, bot } = call
    const { target_id } = call.body('target_id')
    if (!workspaceTargetsOf(state, bot).some((target) => target.target_id === target_id)) {
      throw new Failure(404, 'workspace_target.not_found')
    }
    // One pass sets the chosen entry and clears the others. A listed target without an access
    // entry clears them all.
    for (const access of accessOf(state, bot)) access.primary = access.targetId === target_id
  }),

  /** Every user with access to a bot may lend it a computer of their own. */
  put('/bots/{bot_id}/workspace-targets/remotes/{runtime_id}', ({ state, bot, user, params }) =>
    remoteTarget(state, grantAccess(state, bot, computerOf(state, user.id, params.runtime_id))),
  ),

  del('/bots/{bot_id}/workspace-targets/{target_id}', ({ state, bot, params }) => {
    // An unknown id gives undefined, which differs from the bot's id, so it gets the same 404 as
    // another bot's target.
    if (computerAccess(state).get(params.target_id)?.botId !== bot.id)
      throw new Failure(404, 'http.not_found')
    computerAccess(state).delete(params.target_id)
  }),
)
