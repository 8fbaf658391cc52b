import { dataPlane, del, get, post, socket } from '../core/route'
import type { State } from '../core/state'
import { findUser } from '../world/accounts'
import {
  addComputer,
  type Computer,
  computerAccess,
  computerOf,
  computers,
  removeComputer,
} from '../world/computers'
import { teams } from '../world/teams'

const CLOSE_REFUSED = 1008

const record = ({ id, name, hostname, key, teamId, disconnect }: Computer) => ({
  id,
  name,
  hostname,
  key,
  team_id: teamId,
  online: disconnect !== undefined,
})

export default dataPlane(
  get('/users/me/runtimes', ({ state, user }) =>
    [...computers(state).values()].filter(({ userId }) => userId === user.id).map(record),
  ),

  post('/users/me/runtimes', (call) => {
    const { name = '' } = call.body<{ name?: string }>()
    return record(addComputer(call.state, { userId: call.user.id, teamId: call.team.id, name }))
  }),

  del('/users/me/runtimes/{id}', ({ state, user, params }) =>
    removeComputer(state, computerOf(state, user.id, params.id)),
  ),

  get('/users/me/computer-access', ({ state, user }) => ({
    grants: [...computerAccess(state).values()]
      .filter(({ computerId }) => computers(state).get(computerId)?.userId === user.id)
      .map(({ targetId, botId, computerId }) => ({
        target_id: targetId,
        bot_id: botId,
        runtime_id: computerId,
      })),
  })),

  /** A computer is online while this connection is open. Its first message tells its name. */
  socket('/runtimes/connect', { open: true }, (call, line) => {
    const key = call.header('authorization').replace(/^Bearer /, '')
    const computer = [...computers(call.state).values()].find((known) => known.key === key)
    if (!computer) return line.close(CLOSE_REFUSED, 'unknown key')
    line.once('message', (data) => {
      computer.hostname = hostnameIn(String(data))
      computer.disconnect?.()
      const disconnect = () => line.close(CLOSE_REFUSED, 'access removed')
      computer.disconnect = disconnect
      line.on('close', () => {
        if (computer.disconnect === disconnect) computer.disconnect = undefined
      })
      line.send(JSON.stringify({ type: 'ready' }))
    })
  }),
)

function hostnameIn(hello: string): string {
  try {
    return String((JSON.parse(hello) as { hostname?: unknown }).hostname ?? '')
  } catch {
    return ''
  }
}

/** For tests: `{"do": "computer", "user": "elena", "name": "Studio", "online": true}` adds one. */
export const commands = {
  computer({ user, name, online }: { user: string; name: string; online?: boolean }, state: State) {
    const userId = findUser(state, user)?.id ?? ''
    const team = [...teams(state).values()].find(({ members }) => members.has(userId))
    if (!team) throw new Error(`no user "${user}"`)
    const computer = addComputer(state, { userId, teamId: team.id, name })
    if (online) computer.disconnect = () => (computer.disconnect = undefined)
    return record(computer)
  },
}
