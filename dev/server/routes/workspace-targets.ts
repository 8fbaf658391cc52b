import { Failure } from '../core/failure'
import { dataPlane, del, get, put } from '../core/route'
import type { State } from '../core/state'
import { type ComputerAccess, computerAccess, computerOf, computers, grantAccess } from '../world/computers'

/** The bot's own workspace. */
const NATIVE = {
  target_id: 'native',
  kind: 'native',
  name: '',
  status: 'online',
  online: true,
  primary: true,
}

function remoteTarget(state: State, { targetId, computerId }: ComputerAccess) {
  const computer = computers(state).get(computerId)
  const online = computer?.disconnect !== undefined
  return {
    target_id: targetId,
    kind: 'remote',
    name: computer?.name || computer?.hostname || computerId,
    status: online ? 'online' : 'offline',
    online,
    primary: false,
    runtime_id: computerId,
  }
}

export default dataPlane(
  get('/bots/{bot_id}/workspace-targets', { needs: 'workspace_read' }, ({ state, bot }) => ({
    targets: [
      NATIVE,
      ...[...computerAccess(state).values()]
        .filter(({ botId }) => botId === bot.id)
        .map((access) => remoteTarget(state, access)),
    ],
  })),

  /** Whoever may talk to a bot may lend it a computer of their own. */
  put('/bots/{bot_id}/workspace-targets/remotes/{runtime_id}', ({ state, bot, user, params }) =>
    remoteTarget(state, grantAccess(state, bot, computerOf(state, user.id, params.runtime_id))),
  ),

  del('/bots/{bot_id}/workspace-targets/{target_id}', ({ state, bot, params }) => {
    if (computerAccess(state).get(params.target_id)?.botId !== bot.id)
      throw new Failure(404, 'http.not_found')
    computerAccess(state).delete(params.target_id)
  }),
)
